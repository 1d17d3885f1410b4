/*
 * Starts a chat from a text field whose draft lives outside the component, under the key
 * `NEW_CHAT`. Sending takes the text out of the draft as in flight, asks the server for a session,
 * and then settles it with the outcome. That separation lets the user type the next request
 * meanwhile. On mount, a text whose start was interrupted is put back, unless a chat with the same
 * prompt exists.
 */
import { type RefObject, useEffect, useRef } from "react";
import { cutText } from "../../../common/truncate-text.js";
import { longCall, server } from "../../kit/rpc.js";
import { readCoworkItems } from "../../shell/cowork/cowork-items.js";
import { EnhancePromptButton } from "../../shell/enhance-prompt-button.js";
import { forgetRewriting, useIsRewriting } from "../../shell/rewriting.js";
import { putBack, settleInFlight, takeInFlight, takeInterrupted, useDraft } from "../draft.js";
import { MessageBox } from "../message-box.js";
import { startItem, useStartSource } from "../start-item.js";

export const NEW_CHAT = "cowork new chat";
const MAX_TITLE_CHARACTERS = 80;

interface ChatComposerProps {
  field: RefObject<HTMLTextAreaElement | null>;
  onStarted: (itemId: string) => void;
}

/**
 * The field where the user starts a chat. They can type the next request while the agent for the last one is starting.
 */
export function ChatComposer({ field, onStarted }: ChatComposerProps) {
  const box = useRef<HTMLDivElement>(null);
  const { text, inFlight, type } = useDraft(NEW_CHAT);
  const isEnhancing = useIsRewriting(NEW_CHAT);
  useStartSource(NEW_CHAT, box, onStarted);
  // `void` keeps the promise from being returned, because React takes what an effect returns for
  // its cleanup function.
  useEffect(() => void restoreInterrupted(), []);
  const isBlank = !text.trim();
  const isBusy = inFlight !== null;
  const send = () => {
    if (!isEnhancing) void startChat();
  };
  return (
    <div ref={box} data-help="cowork#chat">
      <MessageBox
        field={field}
        rows={3}
        value={text}
        readOnly={isEnhancing}
        onChange={type}
        onSend={send}
        placeholder="Ask your coworker anything..."
        label="Ask your coworker anything"
        isSending={isBusy}
        canSend={!isBlank && !isBusy && !isEnhancing}
      >
        <EnhancePromptButton
          field={NEW_CHAT}
          kind="chat"
          value={text}
          onChange={type}
          disabled={isBlank || isBusy}
        />
      </MessageBox>
    </div>
  );
}

/** If a reload kept a chat from starting, puts its text back into the field. */
async function restoreInterrupted(): Promise<void> {
  const prompt = takeInterrupted(NEW_CHAT);
  if (!prompt) return;
  // If the items can't be read, the list counts as empty and the text is put back: a possible
  // duplicate is better than a lost request.
  const items = await readCoworkItems().catch(() => []);
  if (!items.some((item) => item.kind === "chat" && item.input.prompt === prompt)) putBack(NEW_CHAT, prompt);
}

async function startChat(): Promise<void> {
  // Null means there is nothing to send, so no request is made.
  const prompt = takeInFlight(NEW_CHAT);
  if (prompt === null) return;
  forgetRewriting(NEW_CHAT);
  // Only the title is cut. A prompt of 200 characters is still sent whole.
  const request = { title: cutText(prompt, MAX_TITLE_CHARACTERS), prompt };
  const isStarted = await startItem({
    startKey: NEW_CHAT,
    begin: () => server.coworker.continueWithClaude.mutate(request, longCall),
    failureText: "Couldn't start the session",
  });
  // Must run after each start that was taken in flight, because the composer can't send while
  // something is. Any outcome other than true counts as not started.
  settleInFlight(NEW_CHAT, isStarted === true);
}

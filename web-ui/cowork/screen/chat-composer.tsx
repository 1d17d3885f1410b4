import { type RefObject, useRef, useState } from "react";
import { longCall, server } from "../../kit/rpc.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { EnhancePromptButton } from "../../shell/enhance-prompt-button.js";
import { settleInFlight, takeInFlight, useDraft } from "../draft.js";
import { MessageBox } from "../message-box.js";
import { startItem, useStartPlace } from "../start-item.js";

const PLACE = "cowork new chat";
const MAX_TITLE_CHARACTERS = 80;

interface ChatComposerProps {
  field: RefObject<HTMLTextAreaElement | null>;
  seeds: number;
  onStarted: (itemId: string) => void;
}

/** Takes a request, and the next one while an agent starts on it. */
export function ChatComposer({ field, seeds, onStarted }: ChatComposerProps) {
  const box = useRef<HTMLDivElement>(null);
  const { text, inFlight, type } = useDraft(PLACE);
  const [isEnhancing, setEnhancing] = useState(false);
  const isShown = useIsShown();
  useStartPlace(PLACE, box, onStarted);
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
          key={seeds}
          kind="chat"
          value={text}
          // Who has left meanwhile may have typed something new.
          onChange={(better) => isShown() && type(better)}
          disabled={isBlank || isBusy}
          undoDisabled={isEnhancing || isBusy}
          onPendingChange={setEnhancing}
        />
      </MessageBox>
    </div>
  );
}

async function startChat(): Promise<void> {
  const prompt = takeInFlight(PLACE);
  if (prompt === null) return;
  const request = { title: prompt.slice(0, MAX_TITLE_CHARACTERS), prompt };
  const isStarted = await startItem({
    place: PLACE,
    begin: () => server.coworker.continueWithClaude.mutate(request, longCall),
    failureText: "Couldn't start the session",
  });
  settleInFlight(PLACE, isStarted === true);
}

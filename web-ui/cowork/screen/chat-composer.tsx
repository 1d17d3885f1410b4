import { type RefObject, useRef, useState } from "react";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { Textarea } from "../../kit/input.js";
import { Spinner } from "../../kit/loading.js";
import { longCall, server } from "../../kit/rpc.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { EnhancePromptButton } from "../../shell/enhance-prompt-button.js";
import { onEnterKey } from "../../shell/send-text.js";
import { settleInFlight, takeInFlight, useDraft } from "../draft.js";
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
    <div
      ref={box}
      data-help="cowork#chat"
      className="flex flex-col rounded-card border border-hairline-strong bg-surface-2 transition-colors focus-within:border-accent/60"
    >
      <Textarea
        ref={field}
        rows={3}
        value={text}
        readOnly={isEnhancing}
        placeholder="Ask your coworker anything..."
        aria-label="Ask your coworker anything"
        onChange={({ target }) => type(target.value)}
        onKeyDown={onEnterKey(send)}
        className="field-sizing-content max-h-50 min-h-20 resize-none! border-transparent bg-transparent px-3.5 pt-2.5 text-reading hover:border-transparent"
      />
      <div className="flex items-center justify-end gap-1 px-2 pb-2">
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
        <IconButton
          label="Send"
          disabled={isBlank || isBusy || isEnhancing}
          onClick={send}
          className="rounded-pill bg-accent text-accent-ink hover:bg-accent hover:text-accent-ink hover:brightness-110"
        >
          {isBusy ? <Spinner /> : <Icon name="send" />}
        </IconButton>
      </div>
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

import { useEffect, useRef } from "react";
import { isFocusFree } from "../../../kit/focus-free.js";
import { useNoticesAbove } from "../../../kit/notices-above.js";
import { putBack, takeInterrupted, useDraft } from "../../draft.js";
import { MessageBox } from "../../message-box.js";
import { ComposerAddMenu } from "./composer-add-menu.js";
import { type CardOf, replyKey, sendReply } from "./replies.js";
import type { TranscriptReader } from "./transcript-reader.js";

interface ReplyBoxProps {
  card: CardOf;
  model: string;
  reader: TranscriptReader;
  /** Whether the agent is asking a question. The user answers it above the conversation or in the terminal. */
  isAsked: boolean;
}

export function ReplyBox({ card, model, reader, isAsked }: ReplyBoxProps) {
  const { cardId } = card;
  const field = useRef<HTMLTextAreaElement>(null);
  const box = useRef<HTMLDivElement>(null);
  useNoticesAbove(box);
  const textKey = replyKey(cardId);
  const { text, inFlight, type } = useDraft(textKey);
  const isSending = inFlight !== null;
  useEffect(() => {
    // Focus the field if nothing else has the focus, because the form that started the chat or an answered question has
    // disappeared.
    if (!isAsked && isFocusFree()) field.current?.focus();
  }, [isAsked]);
  useEffect(() => {
    const interrupted = takeInterrupted(textKey);
    if (interrupted) putBack(textKey, interrupted);
  }, [textKey]);
  return (
    <div ref={box} className="mx-auto w-full max-w-[46rem] shrink-0 px-5 pb-4">
      <MessageBox
        field={field}
        rows={2}
        value={text}
        onChange={type}
        onSend={() => void sendReply(card, reader)}
        placeholder="Reply to Claude…"
        label="Reply to Claude"
        isSending={isSending}
        canSend={text.trim() !== "" && !isSending}
      >
        <ComposerAddMenu card={card} model={model} field={field} disabled={isSending} />
      </MessageBox>
    </div>
  );
}

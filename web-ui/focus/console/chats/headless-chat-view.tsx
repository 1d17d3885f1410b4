import { useEffect, useRef } from "react";
import { Button } from "../../../kit/button.js";
import { Failure } from "../../../kit/failure.js";
import { Textarea } from "../../../kit/input.js";
import { Spinner } from "../../../kit/loading.js";
import { MarkdownBlock } from "../../../kit/markdown-block.js";
import { isEditableTarget } from "../../../shell/shortcuts.js";
import { keepUnsentText, useUnsentText } from "../../../shell/unsent-text.js";
import type { Exchange } from "./exchanges.js";

const FOCUS_MS = 50;

interface HeadlessChatViewProps {
  exchanges: readonly Exchange[];
  /** Whether a question is being answered. */
  busy: boolean;
  onAsk: (text: string) => void;
  emptyHint: string;
  /** Whether the user has opened this chat. Its field then gets the focus. */
  isChosen: boolean;
  /** The name under which the typed text is kept until it is sent. */
  textKey: string;
  /** Why newer messages can't be read. Null if they can. */
  failure: string | null;
}

export function HeadlessChatView(props: HeadlessChatViewProps) {
  const { exchanges, busy, onAsk, emptyHint, isChosen, textKey, failure } = props;
  const text = useUnsentText(textKey);
  const list = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLTextAreaElement>(null);
  const last = exchanges.at(-1);
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs for each new exchange, and when the chat appears, because it can't scroll while it is hidden.
  useEffect(() => {
    list.current?.scrollTo({ top: list.current.scrollHeight });
  }, [exchanges.length, last?.a, isChosen]);
  useEffect(() => {
    // Wait until the dialog that created the chat has returned the focus.
    const timer = setTimeout(() => {
      const { activeElement } = document;
      const isElsewhere = isEditableTarget(activeElement) || !!activeElement?.closest('[role="dialog"]');
      if (isChosen && !isElsewhere) field.current?.focus();
    }, FOCUS_MS);
    return () => clearTimeout(timer);
  }, [isChosen]);
  const send = () => {
    const question = text.trim();
    if (question && !busy) onAsk(question);
  };
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <div
        ref={list}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: or nobody could scroll it by keyboard.
        tabIndex={0}
        // The reversed order keeps the list scrolled to its end while answers get their final height.
        className="focus-inset flex min-h-0 flex-1 flex-col-reverse overflow-y-auto"
      >
        <div className="flex shrink-0 grow flex-col gap-3 p-3">
          <Failure>{failure}</Failure>
          {exchanges.length === 0 && !busy && !failure && <p className="m-auto text-faint">{emptyHint}</p>}
          {exchanges.map((exchange, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: exchanges are only added at the end.
            <Exchanged key={index} {...exchange} />
          ))}
          {busy && <Spinner />}
        </div>
      </div>
      <form
        className="flex shrink-0 items-end gap-2 border-t border-hairline p-2"
        onSubmit={(event) => {
          event.preventDefault();
          send();
        }}
      >
        <Textarea
          ref={field}
          rows={2}
          aria-label="Question"
          placeholder="Ask… (Enter to send, Shift+Enter for newline)"
          value={text}
          onChange={(event) => keepUnsentText(textKey, event.target.value)}
          onKeyDown={(event) => {
            if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return;
            event.preventDefault();
            send();
          }}
          className="min-h-0!"
        />
        <Button disabled={busy || text.trim() === ""}>Send</Button>
      </form>
    </div>
  );
}

function Exchanged({ q, a, error }: Exchange) {
  return (
    <div className="flex flex-col gap-1.5">
      <p className="rounded-control bg-surface-2 px-3 py-2 whitespace-pre-wrap wrap-anywhere">{q}</p>
      <div className="rounded-control border border-hairline px-3 py-2">
        {error ? (
          <p className="whitespace-pre-wrap text-blocked wrap-anywhere">{a}</p>
        ) : (
          <MarkdownBlock text={a} />
        )}
      </div>
    </div>
  );
}

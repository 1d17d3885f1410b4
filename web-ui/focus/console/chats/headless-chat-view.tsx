import { type ReactNode, useEffect, useRef } from "react";
import { Button } from "../../../kit/button.js";
import { classNames } from "../../../kit/class-names.js";
import { Textarea } from "../../../kit/input.js";
import { Spinner } from "../../../kit/loading.js";
import { keepUnsentText, useUnsentText } from "../../../shell/unsent-text.js";
import type { Exchange } from "./exchanges.js";

interface HeadlessChatViewProps {
  exchanges: readonly Exchange[];
  /** A question is being answered. */
  busy: boolean;
  onAsk: (text: string) => void;
  emptyHint: string;
  /** Where the typed text is kept until it is sent. */
  place: string;
  /** Why nothing newer can be read. */
  failure?: ReactNode;
}

export function HeadlessChatView(props: HeadlessChatViewProps) {
  const { exchanges, busy, onAsk, emptyHint, place, failure } = props;
  const text = useUnsentText(place);
  const list = useRef<HTMLDivElement>(null);
  const last = exchanges.at(-1);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the newest exchange is what is looked at.
  useEffect(() => {
    list.current?.scrollTo({ top: list.current.scrollHeight });
  }, [exchanges.length, last?.a]);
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
        className="focus-inset flex min-h-0 flex-1 flex-col gap-3 overflow-y-auto p-3"
      >
        {failure}
        {exchanges.length === 0 && !busy && !failure && <p className="m-auto text-faint">{emptyHint}</p>}
        {exchanges.map((exchange, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: exchanges are only added at the end.
          <Exchanged key={index} {...exchange} />
        ))}
        {busy && <Spinner />}
      </div>
      <form
        className="flex shrink-0 items-end gap-2 border-t border-hairline p-2"
        onSubmit={(event) => {
          event.preventDefault();
          send();
        }}
      >
        <Textarea
          rows={2}
          aria-label="Question"
          placeholder="Ask… (Enter to send, Shift+Enter for newline)"
          value={text}
          onChange={(event) => keepUnsentText(place, event.target.value)}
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
  const block = "rounded-control px-3 py-2 whitespace-pre-wrap wrap-anywhere";
  return (
    <div className="flex flex-col gap-1.5">
      <p className={classNames(block, "bg-surface-2")}>{q}</p>
      <p className={classNames(block, "border border-hairline", error && "text-blocked")}>{a}</p>
    </div>
  );
}

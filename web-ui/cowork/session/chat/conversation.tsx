import { memo, useDeferredValue, useMemo, useRef } from "react";
import { Failure } from "../../../kit/failure.js";
import { Spinner } from "../../../kit/loading.js";
import { useKeptState } from "../../../shell/kept-state.js";
import { EarlierExchanges } from "./earlier-exchanges.js";
import { Bubble, ExchangeView } from "./exchange-view.js";
import { useSentTexts } from "./replies.js";
import { findUnreceived, type SentText, withTakenTexts } from "./sent-texts.js";
import type { TranscriptReader } from "./transcript-reader.js";
import { groupTranscriptTurns, lastToolLabel } from "./turns.js";
import { useFollowEnd } from "./use-follow-end.js";

const COLUMN = "flex flex-col gap-3";
const NONE: readonly SentText[] = [];

interface ConversationProps {
  cardId: string;
  /** What the user asked for. Shown until the agent's conversation exists. */
  prompt: string;
  reader: TranscriptReader;
  /** Whether the agent is working. False while it waits for an answer. */
  isWorking: boolean;
}

/** Shows the conversation so far, and what the agent is doing now. */
export const Conversation = memo(function Conversation({
  cardId,
  prompt,
  reader,
  isWorking,
}: ConversationProps) {
  const pane = useRef<HTMLElement>(null);
  useFollowEnd(pane);
  const transcript = useKeptState(reader.transcript, (now) => now);
  // Rendering a long answer takes time, and typing must not wait for it.
  const { turns, earlier, isRead, file, failure } = useDeferredValue(transcript);
  const sent = useSentTexts(cardId);
  const open = useMemo(() => findUnreceived(sent, turns), [sent, turns]);
  const waiting = open.filter(({ isTakenIn }) => !isTakenIn);
  const taken = waiting.length < open.length ? open.filter(({ isTakenIn }) => isTakenIn) : NONE;
  const before = useMemo(
    () => (earlier.length > 0 ? groupTranscriptTurns(withTakenTexts(earlier, taken)) : []),
    [earlier, taken],
  );
  const since = useMemo(() => {
    const later = withTakenTexts(turns.slice(earlier.length), taken, { isStart: earlier.length === 0 });
    return groupTranscriptTurns(later);
  }, [turns, earlier, taken]);
  const isEmpty = turns.length === 0 && waiting.length === 0;
  return (
    <section
      ref={pane}
      aria-label="Conversation"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it.
      tabIndex={0}
      // `contain-strict` keeps the browser from laying out thousands of answers when something outside changes, for
      // example while the user types.
      className="focus-inset min-h-0 flex-1 overflow-x-hidden overflow-y-auto contain-strict"
    >
      <div className="mx-auto max-w-[46rem] px-5 pt-2 pb-6">
        {isRead && !file && prompt.trim() && (
          <div className={COLUMN}>
            <Bubble text={prompt.trim()} />
          </div>
        )}
        <EarlierExchanges exchanges={before} />
        {/* Separate from the earlier answers, so that screen readers only read out new ones. */}
        <div role="log" aria-label="New answers" className={`${COLUMN} not-empty:pb-3`}>
          {since.map((exchange) => (
            <ExchangeView key={exchange.id} {...exchange} />
          ))}
        </div>
        <div className={COLUMN}>
          {waiting.map(({ id, text }) => (
            <Bubble key={id} text={text} />
          ))}
        </div>
        <Failure className="mt-4">
          {failure && `The conversation could not be read. It is tried again. ${failure}`}
        </Failure>
        {isEmpty
          ? !failure && <Nothing isLoading={!isRead} isWorking={isWorking} />
          : isWorking && <Doing text={lastToolLabel(turns) ?? "Working…"} />}
      </div>
    </section>
  );
});

function Nothing({ isLoading, isWorking }: { isLoading: boolean; isWorking: boolean }) {
  if (isLoading) return <Doing text="Loading the conversation…" />;
  return isWorking ? <Doing text="Starting up…" /> : <p className="mt-4 text-muted">No conversation yet.</p>;
}

function Doing({ text }: { text: string }) {
  return (
    <p className="mt-4 flex min-w-0 items-center gap-2.5 text-muted">
      <Spinner />
      <span className="min-w-0 truncate">{text}</span>
    </p>
  );
}

import { useEffect, useMemo, useState } from "react";
import { rpc, server } from "../../kit/rpc.js";
import { useKeptState } from "../../shell/kept-state.js";
import { pageCache } from "../../shell/page-cache.js";
import { withFirstWords } from "./chat/first-words.js";
import { type CardOf, followReplies, useSentTexts } from "./chat/replies.js";
import { TranscriptReader } from "./chat/transcript-reader.js";
import { isPaused, isRunningStatus, type SessionStatus } from "./session-state.js";

const STATUS_POLL_MS = 5_000;
const LIVE_POLL_MS = 1_500;
const RESTING_POLL_MS = 10_000;
const REPLIES_POLL_MS = 2_000;

export interface CoworkSession {
  card: CardOf;
  /** Undefined until the server has responded since the session was opened. */
  status: SessionStatus | undefined;
  /** The card's model. Empty if the agent uses its default. */
  model: string;
  baseRef: string | null;
  /** Whether the card was deleted together with its conversation, so that nobody can continue it. */
  isDeleted: boolean;
  reader: TranscriptReader;
}

/**
 * Returns a card's session and its conversation, and keeps them up to date while they are on the screen. `prompt` is
 * what the user asked for. `opening` replaces the first turn if that doesn't contain the user's words.
 */
export function useCoworkSession({ slug, cardId }: CardOf, prompt: string, opening: string): CoworkSession {
  const card = useMemo(() => ({ slug, cardId }), [slug, cardId]);
  const query = rpc.coworker.sessionStatus.useQuery(card, { refetchInterval: STATUS_POLL_MS });
  // Ignores cached data from an earlier visit, because the agent may have started or ended since.
  const status = query.isFetchedAfterMount ? query.data : undefined;
  const { data } = rpc.board.getCard.useQuery(card);

  const [reader] = useState(
    () =>
      new TranscriptReader(
        withFirstWords(
          (from) => server.coworker.sessionTranscript.query({ ...card, ...from }),
          prompt,
          opening,
        ),
      ),
  );
  useEffect(() => {
    reader.open(LIVE_POLL_MS);
    return () => reader.close();
  }, [reader]);
  const isLive = !isPaused(status);
  useEffect(() => reader.setPace(isLive ? LIVE_POLL_MS : RESTING_POLL_MS), [reader, isLive]);

  // Load the session's status again when the conversation reports a new one, because a running conversation is polled
  // more often.
  const state = useKeptState(reader.transcript, (transcript) => transcript.status);
  const { refetch } = query;
  useEffect(() => {
    if (state) void refetch();
  }, [state, refetch]);
  // Refresh the list next to the session, so that it shows the same status at the same time.
  const shown = status && `${status.status} ${status.alive} ${status.needsInput}`;
  useEffect(() => {
    if (shown) void pageCache.coworker.linkedCardStatus.invalidate();
  }, [shown]);

  const hasSent = useSentTexts(cardId).length > 0;
  useEffect(() => {
    if (!hasSent) return;
    const timer = setInterval(() => void followReplies(card, reader), REPLIES_POLL_MS);
    return () => clearInterval(timer);
  }, [hasSent, card, reader]);

  return {
    card,
    status,
    reader,
    model: data?.model ?? "",
    baseRef: data?.baseRef ?? null,
    isDeleted: data === null && status?.status === "none",
  };
}

/** Whether the agent is doing something. False while it waits for an answer. */
export function isWorking(status: SessionStatus | undefined): boolean {
  return !!status && isRunningStatus(status.status) && !status.needsInput;
}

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
  /** Missing until the server has answered once since the session was opened. */
  status: SessionStatus | undefined;
  /** Of the card; empty for the agent's own choice. */
  model: string;
  baseRef: string | null;
  /** Its card was deleted, and the conversation with it: nobody can go on with it. */
  isDeleted: boolean;
  reader: TranscriptReader;
}

/**
 * A card's session and its conversation, for as long as they are on screen. `prompt` is what its user asked for, and
 * `opening` what takes the place of the first turn where that holds none of it.
 */
export function useCoworkSession({ slug, cardId }: CardOf, prompt: string, opening: string): CoworkSession {
  const card = useMemo(() => ({ slug, cardId }), [slug, cardId]);
  const query = rpc.coworker.sessionStatus.useQuery(card, { refetchInterval: STATUS_POLL_MS });
  // What an earlier visit left may tell of an agent that has gone, or come, since.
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

  // The conversation is asked for more often, and tells of a turn's beginning and end first.
  const state = useKeptState(reader.transcript, (transcript) => transcript.status);
  const { refetch } = query;
  useEffect(() => {
    if (state) void refetch();
  }, [state, refetch]);
  // The list beside it says the same, and no later.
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

/** Whether there is work to be seen: an agent that waits for an answer does nothing. */
export function isWorking(status: SessionStatus | undefined): boolean {
  return !!status && isRunningStatus(status.status) && !status.needsInput;
}

import { isInProgress } from "../../../common/records/columns.js";
import type { SessionRecord } from "../../../common/records/session.js";
import { cardWorkedMs } from "../../../common/time/card-time.js";
import { takenOverBy } from "../../agents/cards/card-owner.js";
import type { TimedCard } from "../../agents/context.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { type CardTimes, changeCardTimes, readCardTimes } from "../../store/sessions/card-times.js";
import { type KnownWork, openSince, spanBeganMs } from "./work-span.js";

interface SharedCard {
  slug: string;
  board: ProjectBoard;
  session: Readonly<SessionRecord>;
}

/**
 * Notes when this machine stops working on a shared card, and when it continues. The card has one clock for everybody,
 * so the time in between is a colleague's work, which their machine logs.
 */
export async function noteRestOrReturn(
  { slug, board, session }: SharedCard,
  columnId: string,
): Promise<void> {
  const { taskId: cardId } = session;
  const { rest } = await readCardTimes(slug, cardId);
  const isTakenUp = isInProgress(columnId);
  if (isTakenUp ? !rest : rest) return;
  const card = await board.getCard(cardId);
  if (!card) return;
  await changeCardTimes(slug, cardId, (times) => {
    if (!isTakenUp) {
      const clockMs = cardWorkedMs(card, 0, Date.now());
      return { ...times, rest: { clockMs, at: new Date().toISOString() } };
    }
    const beganMs = spanBeganMs({ session, times });
    const openMs = Math.max(0, (times.rest?.clockMs ?? 0) - beganMs);
    return { ...times, rest: undefined, throughMs: Math.max(beganMs, (card.totalTimeMs ?? 0) - openMs) };
  });
}

/**
 * After pausing an agent, the user may continue by hand for an afternoon, and we can't tell. A longer pause, such as a
 * night, isn't work.
 */
const LONGEST_PAUSE_MS = 6 * 60 * 60_000;

/** A time in which no agent of this machine works on a card. */
export interface Idle {
  since: number;
  /** The user may have continued by hand for this long. */
  byHandMs: number;
}

/**
 * Returns since when nobody has worked on the card here. Null if an agent or the user may be working on it. `lookedAt`:
 * when the card's owner was last checked.
 */
export function idleSince(
  card: TimedCard,
  session: Readonly<SessionRecord> | null,
  lookedAt = 0,
): Idle | null {
  if (session?.state === "running") {
    const { interruptedAt } = session;
    // If the agent was interrupted by a restart, the server still checks whether it kept running, so it counts as
    // working. But if a colleague has moved the card, nobody continues it here.
    return interruptedAt && !card.inProgressSince ? { since: Date.parse(interruptedAt), byHandMs: 0 } : null;
  }
  const stoppedAt = agentStoppedAt(card, session);
  if (stoppedAt === null) return null;
  if (takenOverBy(card, session?.takenAs)) return { since: Math.max(stoppedAt, lookedAt), byHandMs: 0 };
  return Date.now() - stoppedAt > LONGEST_PAUSE_MS ? { since: stoppedAt, byHandMs: LONGEST_PAUSE_MS } : null;
}

/**
 * Returns when the card's agent stopped. Null if it may be working, or if it finished and the card isn't in progress.
 */
function agentStoppedAt(
  { inProgressSince }: TimedCard,
  session: Readonly<SessionRecord> | null,
): number | null {
  if (!session) return null;
  const { state, updatedAt, stateSince = updatedAt } = session;
  const isStopped = state === "paused" || state === "failed";
  const isTakenUpAgain = (state === "review" || state === "completed") && inProgressSince;
  if (!isStopped && !isTakenUpAgain) return null;
  // Use the later time, because the user may have moved the card away and back after the agent stopped, and continued
  // it by hand.
  return Math.max(Date.parse(stateSince), inProgressSince ?? 0);
}

/**
 * Notes when this machine stopped working on a card that a colleague has moved. Only what the card's clock can have run
 * until then is this machine's work.
 */
export async function noteRestSince(
  slug: string,
  { card, session }: Pick<KnownWork, "session"> & { card: TimedCard },
  { since, byHandMs }: Idle,
): Promise<void> {
  const times = await readCardTimes(slug, card.id);
  const began = openSince(card.id, { session, times });
  if (times.rest || began === null) return;
  const clockMs = spanBeganMs({ session, times }) + Math.max(0, since - Date.parse(began));
  if (cardWorkedMs(card, 0, Date.now()) - clockMs <= byHandMs) return;
  const rest = { clockMs, at: new Date().toISOString() };
  await changeCardTimes(slug, card.id, (now) => (now.rest ? now : { ...now, rest }));
}

/** Returns the start of the idle time. Leaves out time that was already subtracted or logged. */
const unsettledSince = (since: number, { inProgressSince }: TimedCard, { stoodUntil, logged }: CardTimes) =>
  Math.max(since, inProgressSince ?? 0, stoodUntil ?? 0, logged ? Date.parse(logged.at) : 0);

/**
 * Subtracts the time since `since` from a card in progress, because its clock ran but nobody worked. Time that was
 * already subtracted isn't subtracted again.
 */
export async function subtractIdleTime(
  slug: string,
  { card, session }: Pick<KnownWork, "session"> & { card: TimedCard },
  since: number,
): Promise<void> {
  const { inProgressSince, id: cardId } = card;
  if (!inProgressSince) return;
  const now = Date.now();
  await changeCardTimes(slug, cardId, (times) => {
    // The card's clock now runs for a colleague, so there is nothing to subtract.
    if (times.rest) return times;
    const from = unsettledSince(since, card, times);
    const throughMs = spanBeganMs({ session, times }) + Math.max(0, now - from);
    return { ...times, stoodUntil: now, throughMs: Math.min(throughMs, cardWorkedMs(card, 0, now)) };
  });
}

/** Subtracts what a card's clock has run only because the computer's clock jumped. */
export async function subtractJump(
  slug: string,
  { card, session }: Pick<KnownWork, "session"> & { card: TimedCard },
  unworkedMs: (ownMs?: number) => number,
): Promise<void> {
  const now = Date.now();
  await changeCardTimes(slug, card.id, (times) => {
    const ms = unworkedMs(times.rest?.clockMs);
    if (ms === 0) return times;
    const throughMs = Math.max(0, spanBeganMs({ session, times }) + ms);
    const stoppedAt = agentStoppedAt(card, session);
    // During a pause, only mark as much time as subtracted as the clock has jumped. If the pause gets too long, its
    // other time must still be subtracted, including the part before this jump.
    const stoodUntil = stoppedAt === null ? now : Math.min(now, unsettledSince(stoppedAt, card, times) + ms);
    return { ...times, stoodUntil, throughMs: Math.min(throughMs, cardWorkedMs(card, 0, now)) };
  });
}

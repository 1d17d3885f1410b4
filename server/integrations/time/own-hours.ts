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
 * A card on a shared board has one clock for everybody. What it runs between the moment when this machine puts the card
 * to rest and the one when it takes it up again is a colleague's work, which their machine logs.
 */
export async function restOrGoOn({ slug, board, session }: SharedCard, columnId: string): Promise<void> {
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

/** Who pauses an agent may go on by hand for an afternoon, and nothing here tells of that. A night is longer. */
const LONGEST_PAUSE_MS = 6 * 60 * 60_000;

/** A time in which no agent of this machine works on a card. */
export interface Idle {
  since: number;
  /** Somebody may have gone on by hand for so long. */
  byHandMs: number;
}

/** Null while somebody may work on the card here. `lookedAt`: when its owner was last looked at. */
export function idleSince(
  card: TimedCard,
  session: Readonly<SessionRecord> | null,
  lookedAt = 0,
): Idle | null {
  if (session?.state === "running") {
    const { interruptedAt } = session;
    // The recovery knows whether the agent has lived on. Where a colleague has moved the card, nobody goes on with it.
    return interruptedAt && !card.inProgressSince ? { since: Date.parse(interruptedAt), byHandMs: 0 } : null;
  }
  const stoppedAt = agentStoppedAt(card, session);
  if (stoppedAt === null) return null;
  if (takenOverBy(card, session?.takenAs)) return { since: Math.max(stoppedAt, lookedAt), byHandMs: 0 };
  return Date.now() - stoppedAt > LONGEST_PAUSE_MS ? { since: stoppedAt, byHandMs: LONGEST_PAUSE_MS } : null;
}

/** Since when a card whose agent was ended, or was through, has none; null for any other. */
function agentStoppedAt(
  { inProgressSince }: TimedCard,
  session: Readonly<SessionRecord> | null,
): number | null {
  if (!session) return null;
  const { state, updatedAt, stateSince = updatedAt } = session;
  const isStopped = state === "paused" || state === "failed";
  const isTakenUpAgain = (state === "review" || state === "completed") && inProgressSince;
  if (!isStopped && !isTakenUpAgain) return null;
  // Somebody may have put it away since, and gone on by hand today.
  return Math.max(Date.parse(stateSince), inProgressSince ?? 0);
}

/** For a card that a colleague has moved: only what it can have run by then is this machine's. */
export async function restSince(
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

/** What was taken off before, or is logged, is settled. */
const unsettledSince = (since: number, { inProgressSince }: TimedCard, { stoodUntil, logged }: CardTimes) =>
  Math.max(since, inProgressSince ?? 0, stoodUntil ?? 0, logged ? Date.parse(logged.at) : 0);

/** Nobody worked on a card in progress since then, though its clock ran. What was taken off before counts once. */
export async function takeOffStandstill(
  slug: string,
  { card, session }: Pick<KnownWork, "session"> & { card: TimedCard },
  since: number,
): Promise<void> {
  const { inProgressSince, id: cardId } = card;
  if (!inProgressSince) return;
  const now = Date.now();
  await changeCardTimes(slug, cardId, (times) => {
    // What runs now is a colleague's.
    if (times.rest) return times;
    const from = unsettledSince(since, card, times);
    const throughMs = spanBeganMs({ session, times }) + Math.max(0, now - from);
    return { ...times, stoodUntil: now, throughMs: Math.min(throughMs, cardWorkedMs(card, 0, now)) };
  });
}

/** So much of what a card's clock has run was none, since the clock on the wall has jumped. */
export async function takeOffJump(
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
    // The rest of a pause goes too once it is long, also what was before this jump.
    const stoodUntil = stoppedAt === null ? now : Math.min(now, unsettledSince(stoppedAt, card, times) + ms);
    return { ...times, stoodUntil, throughMs: Math.min(throughMs, cardWorkedMs(card, 0, now)) };
  });
}

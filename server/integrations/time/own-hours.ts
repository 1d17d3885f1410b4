import { isInProgress } from "../../../common/records/columns.js";
import type { SessionRecord } from "../../../common/records/session.js";
import { cardWorkedMs } from "../../../common/time/card-time.js";
import { takenOverBy } from "../../agents/cards/card-owner.js";
import type { TimedCard } from "../../agents/context.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { changeCardTimes, readCardTimes } from "../../store/sessions/card-times.js";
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
  if (!session) return null;
  const { state, updatedAt, interruptedAt, takenAs } = session;
  if (state === "running") {
    // The recovery knows whether the agent has lived on. Where a colleague has moved the card, nobody goes on with it.
    return interruptedAt && !card.inProgressSince ? { since: Date.parse(interruptedAt), byHandMs: 0 } : null;
  }
  if (state !== "paused" && state !== "failed") return null;
  const since = Date.parse(updatedAt);
  if (takenOverBy(card, takenAs)) return { since: Math.max(since, lookedAt), byHandMs: 0 };
  return Date.now() - since > LONGEST_PAUSE_MS ? { since, byHandMs: LONGEST_PAUSE_MS } : null;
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
    const { stoodUntil = 0, logged, rest } = times;
    // What runs now is a colleague's.
    if (rest) return times;
    const from = Math.max(since, inProgressSince, stoodUntil, logged ? Date.parse(logged.at) : 0);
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
    return { ...times, stoodUntil: now, throughMs: Math.min(throughMs, cardWorkedMs(card, 0, now)) };
  });
}

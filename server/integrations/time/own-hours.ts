import { isInProgress } from "../../../common/records/columns.js";
import type { SessionRecord } from "../../../common/records/session.js";
import { cardWorkedMs } from "../../../common/time/card-time.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { changeCardTimes, readCardTimes } from "../../store/sessions/card-times.js";
import { type KnownWork, spanBeganMs, type TimedCard } from "./work-span.js";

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

/** Since when a card has no agent at work, where that is so long ago that nobody has gone on with it by hand. */
export function longPausedSince(session: Readonly<SessionRecord> | null): number | null {
  if (session?.state !== "paused" && session?.state !== "failed") return null;
  const since = Date.parse(session.updatedAt);
  return Date.now() - since > LONGEST_PAUSE_MS ? since : null;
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

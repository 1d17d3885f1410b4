import type { Card } from "../../../common/records/board.js";
import { cardWorkedMs } from "../../../common/time/card-time.js";

/** The upkeep passes every few seconds. A pass that comes so long after the last one shows that the clock has jumped. */
const JUMP_MS = 5 * 60_000;
/** Clocks differ, and so do the moments in which a card is read and moved. */
const A_MOMENT_MS = 10_000;

/** How far the clock on the wall has come, and how much of that was time. */
interface Mark {
  awakeMs: number;
  aheadMs: number;
  backMs: number;
}

/**
 * Hours are worked, not read off the clock: it runs on while this computer sleeps, and can be hours ahead or behind for
 * a moment. Its jumps show between two passes, and in the time that a card seems to have run since the last look at it.
 */
export class WorkClock {
  private readonly mark: Mark = { awakeMs: 0, aheadMs: 0, backMs: 0 };
  private last: number | null = null;
  private readonly looks = new Map<string, Mark & { ranMs: number; at: number }>();

  /** Gives how far the clock has jumped since the last pass: 0 mostly, and less where it was set back. */
  pass(now: number): number {
    const passed = now - (this.last ?? now);
    this.last = now;
    if (passed >= 0 && passed < JUMP_MS) {
      this.mark.awakeMs += passed;
      return 0;
    }
    if (passed > 0) this.mark.aheadMs += passed;
    else this.mark.backMs -= passed;
    return passed;
  }

  /** How far a card's clock had run when somebody last looked, and when that was. */
  lastLook(name: string): { ranMs?: number; at?: number } {
    return this.looks.get(name) ?? {};
  }

  /**
   * For a look at a card: null mostly. Else it says how much of what the card's own clock has run since the last look
   * lies in jumps, and is nobody's work; less than 0 for what was taken off before and is to be given back. Who moved the
   * card, and when, doesn't matter. What runs beyond `ownMs` is a colleague's.
   */
  look(
    name: string,
    card: Pick<Card, "totalTimeMs" | "inProgressSince">,
    now: number,
  ): ((ownMs?: number) => number) | null {
    const ranMs = cardWorkedMs(card, 0, now);
    const before = this.looks.get(name);
    const mark = { ...this.mark };
    this.looks.set(name, { ...mark, ranMs, at: now });
    if (!before || (mark.aheadMs === before.aheadMs && mark.backMs === before.backMs)) return null;
    const awakeMs = mark.awakeMs - before.awakeMs;
    return (ownMs = Number.POSITIVE_INFINITY) => {
      const ran = Math.min(ranMs, ownMs) - Math.min(before.ranMs, ownMs);
      if (ran > awakeMs + A_MOMENT_MS) return Math.min(ran - awakeMs, mark.aheadMs - before.aheadMs);
      return ran < -A_MOMENT_MS ? -Math.min(awakeMs - ran, mark.backMs - before.backMs) : 0;
    };
  }
}

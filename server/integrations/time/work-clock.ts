import type { Card } from "../../../common/records/board.js";
import { cardWorkedMs } from "../../../common/time/card-time.js";

/**
 * The server checks the clock every few seconds. If this much time has passed between two checks, the clock has jumped.
 */
const JUMP_MS = 5 * 60_000;
/** Allows for clocks that differ, and for the time between reading a card and moving it. */
const A_MOMENT_MS = 10_000;

/** How much time has really passed, and how far the clock has jumped ahead and back. */
interface Mark {
  awakeMs: number;
  aheadMs: number;
  backMs: number;
}

/**
 * Finds time that the computer's clock has run but nobody has worked: the clock runs on while the computer sleeps, and
 * can be wrong by hours for a moment. Such jumps show between two of the server's regular checks, and in how far a
 * card's clock has run since its last check.
 */
export class WorkClock {
  private readonly mark: Mark = { awakeMs: 0, aheadMs: 0, backMs: 0 };
  private last: number | null = null;
  private readonly looks = new Map<string, Mark & { ranMs: number; at: number }>();

  /** Returns how far the clock has jumped since the last call. Usually 0, and negative if it was set back. */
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

  /** Returns how far a card's clock had run at its last check, and when that was. */
  lastLook(name: string): { ranMs?: number; at?: number } {
    return this.looks.get(name) ?? {};
  }

  /**
   * Checks whether a card's clock has run because the computer's clock jumped. Null if there was no jump since the last
   * check. Otherwise returns a function that says how much to subtract, or to give back if negative. What the card's
   * clock has run beyond `ownMs` is a colleague's work.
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

import { setTimeout as pause } from "node:timers/promises";

/**
 * Spreads requests over time, so that they never exceed a service's limit per minute. Each request costs a number of
 * units.
 */
export class Pacer {
  private readonly unitsPerMs: number;
  private readonly burst: number;
  private left: number;
  private lookedAt = performance.now();

  /** `burst` is the number of units that can be used at once. */
  constructor(unitsPerMinute: number, burst: number) {
    this.burst = burst;
    this.unitsPerMs = (unitsPerMinute - burst) / 60_000;
    this.left = burst;
  }

  /** Reserves this many units, and resolves when they can be used. */
  async take(units: number, signal?: AbortSignal): Promise<void> {
    const now = performance.now();
    this.left = Math.min(this.burst, this.left + (now - this.lookedAt) * this.unitsPerMs) - units;
    this.lookedAt = now;
    if (this.left < 0) await pause(-this.left / this.unitsPerMs, undefined, { signal });
  }
}

/** Google's limit for each user, which all runs of this process share. */
export const gmailPacer = new Pacer(6_000, 1_000);

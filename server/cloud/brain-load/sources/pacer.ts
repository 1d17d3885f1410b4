import { setTimeout as pause } from "node:timers/promises";

/** Spreads work that costs units over time, so that a service's limit for each minute is never met. */
export class Pacer {
  private readonly unitsPerMs: number;
  private readonly burst: number;
  private left: number;
  private lookedAt = performance.now();

  /** `burst` may be spent at once. */
  constructor(unitsPerMinute: number, burst: number) {
    this.burst = burst;
    this.unitsPerMs = (unitsPerMinute - burst) / 60_000;
    this.left = burst;
  }

  /** Resolves when so many units may be spent. */
  async take(units: number, signal?: AbortSignal): Promise<void> {
    const now = performance.now();
    this.left = Math.min(this.burst, this.left + (now - this.lookedAt) * this.unitsPerMs) - units;
    this.lookedAt = now;
    if (this.left < 0) await pause(-this.left / this.unitsPerMs, undefined, { signal });
  }
}

/** What Google grants a user; all runs of this process share it. */
export const gmailPacer = new Pacer(6_000, 1_000);

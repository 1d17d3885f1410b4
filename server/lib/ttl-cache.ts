import { isFresh } from "./fresh.js";

interface Kept<T> {
  value: T;
  loadedAtMs: number;
}

/** Keeps values for a while. An old value is better than none, so it stays if a new one can't be loaded. */
export class TtlCache<T> {
  private readonly kept = new Map<string, Kept<T>>();
  private readonly ttlMs: number;
  /** How often each value was dropped, so that a value that was loading at that moment isn't kept. */
  private readonly drops = new Map<string, number>();

  constructor(ttlMs: number) {
    this.ttlMs = ttlMs;
  }

  async get(key: string, load: () => Promise<T>): Promise<T> {
    const kept = this.kept.get(key);
    if (kept && isFresh(kept.loadedAtMs, this.ttlMs)) return kept.value;
    const drops = this.drops.get(key);
    try {
      const value = await load();
      if (this.drops.get(key) === drops) this.kept.set(key, { value, loadedAtMs: Date.now() });
      return value;
    } catch (error) {
      if (kept) return kept.value;
      throw error;
    }
  }

  /** Marks a value as outdated. It is only used if no newer one can be loaded. */
  expire(key: string): void {
    const kept = this.kept.get(key);
    if (kept) kept.loadedAtMs = Number.NEGATIVE_INFINITY;
    this.drops.set(key, (this.drops.get(key) ?? 0) + 1);
  }

  invalidate(key: string): void {
    this.kept.delete(key);
    this.drops.set(key, (this.drops.get(key) ?? 0) + 1);
  }

  clear(): void {
    for (const key of this.kept.keys()) this.invalidate(key);
  }
}

import { isFresh } from "../../lib/fresh.js";

/** A file that the user has saved doesn't count as the agent's work for this long. */
const MARK_MS = 5_000;

/** The files that the user has just saved, or is about to save. */
export class OwnWrites {
  private readonly markedAt = new Map<string, number>();

  mark(paths: readonly string[]): void {
    const now = Date.now();
    for (const [path, at] of this.markedAt) if (!isFresh(at, MARK_MS, now)) this.markedAt.delete(path);
    for (const path of paths) this.markedAt.set(path, now);
  }

  has(path: string): boolean {
    return isFresh(this.markedAt.get(path) ?? 0, MARK_MS);
  }
}

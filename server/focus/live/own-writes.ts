/** For so long a file that the user has saved does not count as the agent's work. */
const MARK_MS = 5_000;

/** The files that the user has just saved, or is about to. */
export class OwnWrites {
  private readonly until = new Map<string, number>();

  mark(paths: readonly string[]): void {
    const now = Date.now();
    for (const [path, end] of this.until) if (end <= now) this.until.delete(path);
    for (const path of paths) this.until.set(path, now + MARK_MS);
  }

  has(path: string): boolean {
    return (this.until.get(path) ?? 0) > Date.now();
  }
}

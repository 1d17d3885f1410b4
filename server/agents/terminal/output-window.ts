/** Above this size the oldest output is forgotten. */
export const OUTPUT_WINDOW_CHARS = 1_000_000;

/**
 * The newest output of a terminal. Places in it are counted from the terminal's start, so they stay true when
 * old output goes. Kept in the pieces it came in: adding is cheap, and nothing is joined that nobody asks for.
 */
export class OutputWindow {
  private chunks: string[] = [];
  private length = 0;
  /** All characters that ever came. */
  total = 0;

  /** Where the kept output begins. */
  get start(): number {
    return this.total - this.length;
  }

  get isEmpty(): boolean {
    return this.length === 0;
  }

  append(chunk: string): void {
    this.chunks.push(chunk);
    this.length += chunk.length;
    this.total += chunk.length;
    // The newest chunk stays whole, whatever its size.
    while (this.length > OUTPUT_WINDOW_CHARS && this.chunks.length > 1) {
      this.length -= this.chunks.shift()?.length ?? 0;
    }
  }

  text(): string {
    return this.chunks.join("");
  }

  /** The last characters, put together from the newest chunks alone. */
  tail(count: number): string {
    if (count <= 0) return "";
    let from = this.chunks.length;
    let found = 0;
    while (from > 0 && found < count) {
      from -= 1;
      found += this.chunks[from]?.length ?? 0;
    }
    return this.chunks.slice(from).join("").slice(-count);
  }
}

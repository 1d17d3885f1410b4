/** Above this size, the oldest output is dropped. */
export const OUTPUT_WINDOW_CHARS = 1_000_000;

/**
 * The newest output of a terminal. Positions are counted from the terminal's start, so they stay valid when old output
 * is dropped. Keeps the pieces as they arrived, and only joins them on request.
 */
export class OutputWindow {
  private chunks: string[] = [];
  private length = 0;
  /** How many characters have ever arrived. */
  total = 0;

  /** The position where the kept output starts. */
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
    // Always keep the newest piece whole.
    while (this.length > OUTPUT_WINDOW_CHARS && this.chunks.length > 1) {
      this.length -= this.chunks.shift()?.length ?? 0;
    }
  }

  text(): string {
    return this.chunks.join("");
  }

  /** Returns the last characters. Only joins the pieces that contain them. */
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

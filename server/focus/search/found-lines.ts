import type { SearchCollector } from "./collector.js";

/** Reads the output of a search program line by line, and stops the program once there are enough matches. */
export class FoundLines {
  readonly signal: AbortSignal;
  isEmpty = true;
  private readonly enough = new AbortController();
  /**
   * The pieces of an incomplete line. They are only joined once the line is complete, because a line of a minified file
   * can have megabytes.
   */
  private begun: string[] = [];

  constructor(
    signal: AbortSignal | undefined,
    private readonly collector: Pick<SearchCollector, "full">,
    private readonly read: (line: string) => void,
  ) {
    this.signal = signal ? AbortSignal.any([signal, this.enough.signal]) : this.enough.signal;
  }

  readonly take = (piece: string): void => {
    this.isEmpty = false;
    let from = 0;
    for (let end = piece.indexOf("\n"); end >= 0 && !this.collector.full; end = piece.indexOf("\n", from)) {
      this.read(this.begun.join("") + piece.slice(from, end));
      this.begun = [];
      from = end + 1;
    }
    if (this.collector.full) this.enough.abort();
    else if (from < piece.length) this.begun.push(piece.slice(from));
  };
}

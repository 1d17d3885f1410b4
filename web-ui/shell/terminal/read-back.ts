import type { IDisposable, Terminal } from "@xterm/xterm";

/** How far the emulator scrolls by itself for each pixel that the browser tells. */
const SCROLLED_SHARE = 50 / 120;

interface ReadBackEvents {
  /** Asks for what scrolled away; `show` gets it. */
  begin(): void;
  /** The reader is back at the end. */
  end(): void;
}

/**
 * Reading back in tmux. That draws in the alternate screen, which has no scroll-back: there the emulator turns the
 * wheel into arrow keys, and these change the answer to an agent's question.
 */
export class ReadBack {
  /** How far to scroll once the history is there. */
  private lines = 0;
  private watch: IDisposable | null = null;
  /** How many rows the program's screen filled before. */
  private filledBefore = 0;
  /** All of the history is in sight, so nothing can be scrolled back to its end. */
  private isWhole = false;

  constructor(
    private readonly terminal: Terminal,
    private readonly events: ReadBackEvents,
  ) {
    terminal.attachCustomWheelEventHandler((event) => !this.takeWheel(event));
  }

  /** Whether the key scrolls, and is no business of the program. */
  takeKey(event: KeyboardEvent): boolean {
    if (event.type !== "keydown" || !event.shiftKey) return false;
    if (event.key === "PageDown" && this.isWhole && this.isAtEnd()) this.events.end();
    else if (event.key === "PageUp" && this.isCovered()) this.scrollUp(this.terminal.rows - 1);
    else return false;
    event.preventDefault();
    return true;
  }

  /** The history lies in the emulator. */
  show(): void {
    // The emulator measures what it can scroll when it draws.
    requestAnimationFrame(() => {
      if (!this.terminal.element?.isConnected) return;
      this.terminal.scrollLines(-this.lines);
      this.lines = 0;
      // A short answer went there when the terminal became narrower.
      this.isWhole = this.terminal.buffer.active.baseY === 0 && this.filledRows() > this.filledBefore;
      if (this.isWhole) return;
      if (this.isAtEnd()) this.events.end();
      else this.watch ??= this.terminal.onScroll(() => this.isAtEnd() && this.events.end());
    });
  }

  /** What the program draws shows again. */
  stop(): void {
    this.lines = 0;
    this.isWhole = false;
    this.watch?.dispose();
    this.watch = null;
  }

  private takeWheel(event: WheelEvent): boolean {
    if (this.isWhole && event.deltaY > 0 && this.isAtEnd()) {
      event.preventDefault();
      this.events.end();
      return true;
    }
    // A program that asked for the mouse scrolls by itself.
    if (!this.isCovered() || this.terminal.modes.mouseTrackingMode !== "none") return false;
    event.preventDefault();
    if (event.deltaY < 0) this.scrollUp(this.linesOf(event));
    return true;
  }

  /** Browsers tell a turn of the wheel in pixels, lines or pages. */
  private linesOf({ deltaMode, deltaY }: WheelEvent): number {
    const { rows, element } = this.terminal;
    if (deltaMode === WheelEvent.DOM_DELTA_LINE) return Math.ceil(-deltaY);
    if (deltaMode === WheelEvent.DOM_DELTA_PAGE) return Math.ceil(-deltaY * rows);
    const rowHeight = (element?.clientHeight ?? 0) / rows || 1;
    return Math.ceil((-deltaY * SCROLLED_SHARE) / rowHeight);
  }

  private scrollUp(lines: number): void {
    if (this.lines === 0) this.filledBefore = this.filledRows();
    this.lines += lines;
    this.events.begin();
  }

  private isCovered(): boolean {
    return this.terminal.buffer.active.type === "alternate";
  }

  /** Down to the last one with text. */
  private filledRows(): number {
    const { active } = this.terminal.buffer;
    const rows = Array.from({ length: active.length }, (_, row) =>
      active.getLine(row)?.translateToString(true),
    );
    return rows.findLastIndex((text) => text?.trim()) + 1;
  }

  private isAtEnd(): boolean {
    const { baseY, viewportY } = this.terminal.buffer.active;
    return viewportY >= baseY;
  }
}

import type { IDisposable, Terminal } from "@xterm/xterm";

/**
 * How many pixels to scroll for each pixel that the browser reports. Reading back is then as fast as the emulator's own
 * scrolling.
 */
const SCROLLED_SHARE = 50 / 120;

interface ReadBackEvents {
  /** Requests the history. Once it is in the emulator, `show` must be called. */
  begin(): void;
  /** Called when the user is back at the end. */
  end(): void;
}

/**
 * Lets the user scroll back in tmux, which uses the alternate screen. That has no scrollback, so the emulator would
 * turn the mouse wheel into arrow keys, and these would change the answer to an agent's question.
 */
export class ReadBack {
  /** How many lines to scroll once the history is there. */
  private lines = 0;
  private watch: IDisposable | null = null;
  /** How many rows of the program's screen were filled before the history was shown. */
  private filledBefore = 0;
  /**
   * Whether the whole history fits on the screen. Nothing can scroll then, so scrolling down returns to the program's
   * screen at once.
   */
  private isWhole = false;

  constructor(
    private readonly terminal: Terminal,
    private readonly events: ReadBackEvents,
  ) {
    terminal.attachCustomWheelEventHandler((event) => !this.takeWheel(event));
  }

  /** Handles the keys that scroll. Returns true if the key has scrolled, because the program must not get it then. */
  takeKey(event: KeyboardEvent): boolean {
    if (event.type !== "keydown" || !event.shiftKey) return false;
    if (event.key === "PageDown" && this.isWhole && this.isAtEnd()) this.events.end();
    else if (event.key === "PageUp" && this.isCovered()) this.scrollUp(this.terminal.rows - 1);
    else return false;
    event.preventDefault();
    return true;
  }

  /** Call this once the emulator contains the history. */
  show(): void {
    // The emulator only knows how far it can scroll after it has rendered.
    requestAnimationFrame(() => {
      if (!this.terminal.element?.isConnected) return;
      this.terminal.scrollLines(-this.lines);
      this.lines = 0;
      // The whole history can fit on the screen and still contain more than was visible before: when the terminal
      // becomes narrower, lines of a short answer move into the history.
      this.isWhole = this.terminal.buffer.active.baseY === 0 && this.filledRows() > this.filledBefore;
      if (this.isWhole) return;
      if (this.isAtEnd()) this.events.end();
      else this.watch ??= this.terminal.onScroll(() => this.isAtEnd() && this.events.end());
    });
  }

  /** Call this when the program's own screen shows again. */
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
    // Leave the wheel to a program that uses the mouse, because it scrolls by itself.
    if (!this.isCovered() || this.terminal.modes.mouseTrackingMode !== "none") return false;
    event.preventDefault();
    if (event.deltaY < 0) this.scrollUp(this.linesOf(event));
    return true;
  }

  /** Returns how many lines a movement of the wheel scrolls. Browsers report it in pixels, lines or pages. */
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

  /** Counts the rows down to the last one with text. */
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

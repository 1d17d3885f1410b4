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

  constructor(
    private readonly terminal: Terminal,
    private readonly events: ReadBackEvents,
  ) {
    terminal.attachCustomWheelEventHandler((event) => !this.takeWheel(event));
  }

  /** Whether the key scrolls, and is no business of the program. */
  takeKey(event: KeyboardEvent): boolean {
    const isPageUp = event.type === "keydown" && event.key === "PageUp" && event.shiftKey;
    if (!isPageUp || !this.isCovered()) return false;
    event.preventDefault();
    this.scrollUp(this.terminal.rows - 1);
    return true;
  }

  /** The history lies in the emulator. */
  show(): void {
    // The emulator measures what it can scroll when it draws.
    requestAnimationFrame(() => {
      if (!this.terminal.element?.isConnected) return;
      this.terminal.scrollLines(-this.lines);
      this.lines = 0;
      if (this.isAtEnd()) this.events.end();
      else this.watch ??= this.terminal.onScroll(() => this.isAtEnd() && this.events.end());
    });
  }

  /** What the program draws shows again. */
  stop(): void {
    this.lines = 0;
    this.watch?.dispose();
    this.watch = null;
  }

  private takeWheel(event: WheelEvent): boolean {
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
    this.lines += lines;
    this.events.begin();
  }

  private isCovered(): boolean {
    return this.terminal.buffer.active.type === "alternate";
  }

  private isAtEnd(): boolean {
    const { baseY, viewportY } = this.terminal.buffer.active;
    return viewportY >= baseY;
  }
}

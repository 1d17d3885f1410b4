import type { Terminal } from "@xterm/headless";

interface ScrollRegion {
  top: number;
  bottom: number;
}

/** The formats in which the mouse can be reported. Only the last one that was set counts. */
const MOUSE_ENCODINGS = new Set([1006, 1016]);

/**
 * Tracks what the serialiser leaves out and the emulator doesn't report: whether the cursor is hidden, the format of
 * mouse reports, and the scroll region. Without this, the mouse doesn't work in a restored screen, and the screen
 * scrolls wrongly.
 */
export class ForgottenModes {
  private isCursorHidden = false;
  private mouseEncoding: number | null = null;
  private regions: Partial<Record<"normal" | "alternate", ScrollRegion>> = {};

  constructor(private readonly terminal: Terminal) {
    const { parser } = terminal;
    // All handlers return false, so that the emulator still processes each sequence.
    parser.registerCsiHandler({ prefix: "?", final: "h" }, (modes) => this.setModes(modes, true));
    parser.registerCsiHandler({ prefix: "?", final: "l" }, (modes) => this.setModes(modes, false));
    parser.registerCsiHandler({ final: "r" }, (lines) => this.setRegion(lines));
    parser.registerCsiHandler({ intermediates: "!", final: "p" }, () => {
      this.isCursorHidden = false;
      delete this.regions[terminal.buffer.active.type];
      return false;
    });
    parser.registerEscHandler({ final: "c" }, () => {
      this.isCursorHidden = false;
      this.mouseEncoding = null;
      this.regions = {};
      return false;
    });
    terminal.onResize(() => {
      this.regions = {};
    });
  }

  /**
   * Returns the escape sequences that restore these modes. They must come after the serialised screen, because setting
   * a scroll region moves the cursor.
   */
  sequences(): string {
    const region = this.regions[this.terminal.buffer.active.type];
    return [
      this.isCursorHidden ? "\x1b[?25l" : "",
      this.mouseEncoding === null ? "" : `\x1b[?${this.mouseEncoding}h`,
      region ? `\x1b[${region.top};${region.bottom}r` : "",
    ].join("");
  }

  hasScrollRegion(): boolean {
    return this.regions[this.terminal.buffer.active.type] !== undefined;
  }

  /** The number of rows above the one that programs count as the first. */
  originRow(): number {
    const region = this.regions[this.terminal.buffer.active.type];
    return this.terminal.modes.originMode && region ? region.top - 1 : 0;
  }

  private setModes(modes: (number | number[])[], isSet: boolean): false {
    for (const mode of modes) {
      if (mode === 25) this.isCursorHidden = !isSet;
      else if (typeof mode === "number" && MOUSE_ENCODINGS.has(mode))
        this.mouseEncoding = isSet ? mode : null;
      // Leaving the alternate screen clears it, including its scroll region.
      else if ((mode === 47 || mode === 1047 || mode === 1049) && !isSet) delete this.regions.alternate;
    }
    return false;
  }

  private setRegion([first, last]: (number | number[])[]): false {
    const { rows, buffer } = this.terminal;
    const top = typeof first === "number" && first > 0 ? first : 1;
    const bottom = typeof last === "number" && last > 0 && last <= rows ? last : rows;
    if (bottom <= top) return false;
    if (top === 1 && bottom === rows) delete this.regions[buffer.active.type];
    else this.regions[buffer.active.type] = { top, bottom };
    return false;
  }
}

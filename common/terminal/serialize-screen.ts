import { type ISerializeOptions, SerializeAddon } from "@xterm/addon-serialize";
import type { IBuffer, Terminal } from "@xterm/headless";
import { ForgottenModes } from "./forgotten-modes.js";

/** How a new alternate screen starts in the serialised text. */
const ALTERNATE = "\x1b[?1049h\x1b[H";

/** How the addon's text ends if the cursor isn't after the last character. Colours may follow. */
const WAY_BACK = /\x1b\[\d+[A-D](\x1b\[[\d;]*m)?$/;

const onlyNormal: ISerializeOptions = { excludeAltBuffer: true, excludeModes: true };

export interface SerializedScreen {
  text: string;
  /** The length of the part with the normal screen and its scroll-back. */
  normalLength: number;
}

/**
 * Recreates a screen with escape sequences, so that later output continues as before. The library's serialiser does
 * most of it. This class fixes what it forgets or gets wrong.
 */
export class ScreenSerializer {
  private readonly addon = new SerializeAddon();
  private readonly forgotten: ForgottenModes;

  constructor(private readonly terminal: Terminal) {
    terminal.loadAddon(this.addon);
    this.forgotten = new ForgottenModes(terminal);
  }

  serialize(): SerializedScreen {
    const { active, normal } = this.terminal.buffer;
    const lines = this.background(normal) + this.normalLines(normal);
    // The addon only returns the modes and the alternate screen together with some of the normal screen, so cut that
    // off.
    const range = { start: 0, end: 0 };
    const skipped = this.part({ ...onlyNormal, range }).length;
    const modes = this.part({ range, excludeAltBuffer: true }).slice(skipped);
    const screen = this.part({ range, excludeModes: true }).slice(skipped + ALTERNATE.length);
    // Reset the colours first, because the addon assumes that the alternate screen starts without any. The normal
    // screen's colours would carry over.
    const alternate =
      active.type === "alternate" ? `\x1b[m${ALTERNATE}${this.background(active)}${screen}` : "";
    // Some modes move the cursor to the top, so set its position again after them.
    const isMoved = active.type === "alternate" || this.hasScrollRegion() || this.terminal.modes.originMode;
    const end = isMoved ? this.cursorIn(active, this.forgotten.originRow()) : "";
    const text = lines + alternate + modes + this.forgotten.sequences() + end;
    return { text, normalLength: lines.length };
  }

  /** Whether the cursor is where no escape sequence can put it: behind the last column of the alternate screen. */
  isCursorOutOfReach(): boolean {
    const { cursorX, type } = this.terminal.buffer.active;
    return type === "alternate" && cursorX >= this.terminal.cols;
  }

  /** Whether only part of the screen scrolls. */
  hasScrollRegion(): boolean {
    return this.forgotten.hasScrollRegion();
  }

  /**
   * Returns the normal screen with its scroll-back. Positions the cursor within the text and not by its row on the
   * screen. A view may have more rows than the program knows about, and the next output would then overwrite lines.
   */
  private normalLines(buffer: IBuffer): string {
    const lines = this.part(onlyNormal);
    if (!WAY_BACK.test(lines)) return lines;
    // Don't use the addon's own cursor movement, because it is one column off if the last row is full.
    const { cursorX } = buffer;
    if (cursorX >= this.terminal.cols) return lines + this.fullRow(buffer);
    return `${lines}\r${cursorX > 0 ? `\x1b[${cursorX}C` : ""}`;
  }

  /** Positions the cursor by the rows of the screen, as programs that draw in place count them. */
  private cursorIn(buffer: IBuffer, rowsAbove: number): string {
    const { cursorX, cursorY, type } = buffer;
    const { cols } = this.terminal;
    const row = cursorY + 1 - rowsAbove;
    if (cursorX < cols || type === "alternate") return `\x1b[${row};${Math.min(cursorX + 1, cols)}H`;
    return `\x1b[${row}H${this.fullRow(buffer)}`;
  }

  /** Writes the cursor's row again, because nothing else puts the cursor behind its last column. */
  private fullRow({ cursorY, baseY }: IBuffer): string {
    const range = { start: baseY + cursorY, end: baseY + cursorY };
    return `\x1b[m\r${this.part({ ...onlyNormal, range })}`;
  }

  /** Draws coloured rows without text at the end of the screen, which the addon leaves out. */
  private background(buffer: IBuffer): string {
    const { rows } = this.terminal;
    if (buffer.length > rows) return "";
    const painted: string[] = [];
    for (let row = rows - 1; row >= 0; row -= 1) {
      const line = buffer.getLine(row);
      if (!line || line.translateToString(true)) break;
      const cell = line.getCell(0);
      const color = cell?.getBgColor() ?? 0;
      const channels = [color >> 16, (color >> 8) & 255, color & 255].join(";");
      if (cell?.isBgRGB()) painted.push(`\x1b[${row + 1}H\x1b[48;2;${channels}m\x1b[K`);
      else if (cell?.isBgPalette()) painted.push(`\x1b[${row + 1}H\x1b[48;5;${color}m\x1b[K`);
    }
    return painted.length > 0 ? `${painted.join("")}\x1b[m\x1b[H` : "";
  }

  private part(options: ISerializeOptions): string {
    // Remove cursor movements by zero columns, which the addon writes around a blank wrapped row. Terminals would move
    // the cursor by one column.
    return this.addon.serialize(options).replace(/\x1b\[0[CD]/g, "");
  }
}

import { columnsOf, wrap } from "./text-width.mjs";

/** How many rows are kept, to draw the screen again after it was resized. */
const REMEMBERED_LINES = 400;

export const dim = (/** @type {string} */ text) => `\x1b[38;5;246m${text}\x1b[39m`;
/** Formats the suggestion in an empty input box: faint, with the cursor on its first letter. */
export const faint = (/** @type {string} */ text) =>
  `\x1b[7m${text.slice(0, 1)}\x1b[27m\x1b[2m${text.slice(1)}\x1b[22m`;
export const bright = (/** @type {string} */ text) => `\x1b[38;5;174m${text}\x1b[39m`;

/**
 * The agent's screen. Finished lines scroll up. Below them is a frame that is drawn again in the same position. A line
 * feed is enough to end a line, because Node leaves the terminal's output settings on in raw mode.
 */
export class Screen {
  /** @type {string[]} */
  #printed = [];
  #drawnRows = 0;
  #open = false;

  /** @param {NodeJS.WriteStream} out */
  constructor(out) {
    this.out = out;
    // If the terminal is gone, an agent that ignores this must still continue.
    out.on("error", () => {
      this.#open = false;
    });
  }

  get width() {
    return Math.max(20, this.out.columns || 80);
  }

  get height() {
    return Math.max(6, this.out.rows || 24);
  }

  open() {
    this.#open = true;
    this.write("\x1b[?2004h\x1b[?25l");
  }

  /** Leaves the text on the screen, with the cursor below it. */
  close() {
    this.write("\n\x1b[?2004l\x1b[?25h");
    this.#open = false;
    this.#drawnRows = 0;
  }

  /** @param {string} text */
  write(text) {
    if (this.#open) this.out.write(text);
  }

  /**
   * @param {string[]} frame
   * @param {string[]} [printed] finished lines that go above it
   */
  draw(frame, printed = []) {
    const rows = frame.slice(-(this.height - 1));
    this.#printed = [...this.#printed, ...printed].slice(-REMEMBERED_LINES);
    this.write(`${this.#erase()}${[...printed, ...rows].join("\n")}`);
    this.#drawnRows = rows.length;
  }

  /**
   * Draws everything again after a resize, because the position of the old frame is unknown then.
   *
   * @param {string[]} frame
   */
  redraw(frame) {
    const rows = frame.slice(-(this.height - 1));
    const room = this.height - rows.length;
    const above = this.#printed.flatMap((line) =>
      columnsOf(plain(line)) > this.width ? wrap(plain(line), this.width) : line,
    );
    const blank = Array.from({ length: this.height }, () => "\x1b[2K").join("\x1b[1B");
    const shown = room > 0 ? above.slice(-room) : [];
    this.write(`\x1b[H${blank}\x1b[H${[...shown, ...rows].join("\n")}`);
    this.#drawnRows = rows.length;
  }

  #erase() {
    if (this.#drawnRows === 0) return "\r";
    return `${Array.from({ length: this.#drawnRows }, () => "\x1b[2K").join("\x1b[1A")}\r`;
  }
}

/** @param {string} text */
function plain(text) {
  return text.replace(/\x1b\[[0-9;]*m/g, "");
}

import { Unicode11Addon } from "@xterm/addon-unicode11";
import headless, { type Terminal } from "@xterm/headless";
import { cutAlternateRows } from "../../../common/terminal/cut-alternate-rows.js";
import { ScreenSerializer, type SerializedScreen } from "../../../common/terminal/serialize-screen.js";
import { answerColorQueries } from "./color-answers.js";
import { SequenceFollower } from "./escape-sequences.js";
import { HeldOutput, OutputPiece, onlyFillsLines } from "./held-output.js";

/** As many lines as the page's terminals keep. */
const SCROLLBACK_LINES = 10_000;

/**
 * If this many characters haven't been read yet, or arrive within `FLOOD_SPAN_MS`, the output is a flood. Its plain
 * lines then wait. Most of them are never read, because they would scroll out of the history anyway.
 */
const FLOOD_CHARS = 64_000;
const FLOOD_SPAN_MS = 50;
/** Waiting output is read after this long without new output. */
const QUIET_MS = 100;
/** How far the screen may lag behind during a flood, unless somebody asks for a snapshot. */
const MAX_HOLD_MS = 1_000;
const MAX_HELD_CHARS = 16_000_000;

/** How long a snapshot waits for the end of a sequence, because a program may never finish it. */
const UNFINISHED_WAIT_MS = 250;

/** A screen, and how many characters of the output it includes. */
export interface Snapshot extends SerializedScreen {
  parsed: number;
}

/**
 * Keeps the screen as a terminal would draw it. Output is read some time after it arrives, so a snapshot says how much
 * of it is included.
 */
export class HeadlessTerminal {
  private readonly terminal: Terminal;
  private readonly serializer: ScreenSerializer;
  private readonly sequences = new SequenceFollower();
  private fed = 0;
  private parsed = 0;
  private unfinished = 0;
  /** When the current period of `FLOOD_SPAN_MS` started, and how many characters had arrived by then. */
  private spanStart = 0;
  private spanFed = 0;
  private held: HeldOutput | null = null;
  private holdTimer: NodeJS.Timeout | undefined;
  private isReleasing = false;
  private waiting: { promise: Promise<Snapshot>; settle: () => void } | null = null;
  /** A snapshot must include the output up to here, because the caller won't get that part again. */
  private snapshotFrom = 0;
  private knownScreen: string | null = null;
  private isDisposed = false;
  /** Called whenever a piece of output has been read. */
  onParsed: () => void = () => undefined;

  constructor(reply: (text: string) => void, cols: number, rows: number) {
    this.terminal = new headless.Terminal({
      allowProposedApi: true,
      cols,
      rows,
      scrollback: SCROLLBACK_LINES,
    });
    // Use the newer character widths, as tmux and agents do. Otherwise the rest of a row with an emoji is off by one.
    this.terminal.loadAddon(new Unicode11Addon());
    this.terminal.unicode.activeVersion = "11";
    this.serializer = new ScreenSerializer(this.terminal);
    answerColorQueries(this.terminal, reply);
    this.terminal.onData(reply);
  }

  /**
   * How many characters are being read. The waiting part of a flood doesn't count, because it needn't slow down the
   * program.
   */
  get backlog(): number {
    return this.fed - this.parsed - (this.held?.length ?? 0);
  }

  feed(text: string): void {
    if (this.isDisposed) return;
    const { unfinished } = this.sequences;
    const mayWait = (this.held !== null || this.isFlooded(unfinished)) && onlyFillsLines(unfinished + text);
    this.fed += text.length;
    this.pass(new OutputPiece(text, this.sequences.follow(text)), mayWait);
  }

  /** Resizes only after the earlier output has been read, because that was drawn for the old size. */
  resize(cols: number, rows: number): void {
    if (this.isDisposed) return;
    const then = () => {
      this.terminal.resize(cols, rows);
      cutAlternateRows(this.terminal);
    };
    this.pass(new OutputPiece("", this.sequences.length, then), false);
  }

  /** Resolves when everything that has arrived until now has been read. */
  async drained(): Promise<void> {
    const end = this.fed;
    while (!this.isDisposed && this.parsed < end) {
      this.release();
      await new Promise<void>((resolve) => this.terminal.write("", resolve));
    }
  }

  /** Returns escape sequences that redraw this screen and its history. Empty if that fails. */
  serialize(): string {
    return this.takeSnapshot().text;
  }

  /**
   * Returns the screen at a moment when no escape sequence is unfinished. Otherwise the rest of the sequence would
   * appear as text in the following output.
   */
  snapshot(): Promise<Snapshot> {
    if (this.isDisposed || (this.parsed === this.fed && this.isBetweenSteps())) {
      return Promise.resolve(this.takeSnapshot());
    }
    this.release();
    this.snapshotFrom = this.fed;
    if (this.waiting) return this.waiting.promise;
    let settle = () => {};
    const promise = new Promise<Snapshot>((resolve) => {
      const timer = setInterval(() => this.parsed >= this.snapshotFrom && settle(), UNFINISHED_WAIT_MS);
      settle = () => {
        clearInterval(timer);
        this.waiting = null;
        resolve(this.takeSnapshot());
      };
    });
    this.waiting = { promise, settle };
    return promise;
  }

  /** Returns the visible rows without spaces at their ends. */
  screenText(): string {
    this.knownScreen ??= this.readScreen();
    return this.knownScreen;
  }

  /**
   * Returns the visible rows like `screenText`, but without faint text and without the character under the cursor,
   * because programs draw their cursor into their faint suggestions.
   */
  brightText(): string {
    if (this.isDisposed) return "";
    const { active } = this.terminal.buffer;
    const cell = active.getNullCell();
    const rows = Array.from({ length: this.terminal.rows }, (_, row) => {
      const line = active.getLine(active.baseY + row);
      let text = "";
      for (let column = 0; line && column < this.terminal.cols; column++) {
        if (!line.getCell(column, cell) || cell.getWidth() === 0) continue;
        text += cell.isDim() || cell.isInverse() ? " " : cell.getChars() || " ";
      }
      return text.trimEnd();
    });
    return rows.join("\n");
  }

  dispose(): void {
    if (this.isDisposed) return;
    this.screenText();
    this.waiting?.settle();
    this.isDisposed = true;
    clearTimeout(this.holdTimer);
    this.terminal.dispose();
  }

  private isFlooded(unfinished: string): boolean {
    const now = performance.now();
    if (now - this.spanStart >= FLOOD_SPAN_MS) {
      this.spanStart = now;
      this.spanFed = this.fed;
    }
    const isMuch = Math.max(this.fed - this.spanFed, this.backlog) > FLOOD_CHARS;
    return isMuch && unfinished === "" && !this.serializer.hasScrollRegion();
  }

  /** Passes a piece to the emulator, after those that are still waiting. */
  private pass(piece: OutputPiece, mayWait: boolean): void {
    if (!this.held && !mayWait) {
      this.read(piece);
      return;
    }
    if (!this.held) {
      this.held = new HeldOutput();
      this.releaseWhenQuiet();
    }
    this.held.add(piece, mayWait);
    if (!mayWait || this.held.length > MAX_HELD_CHARS) this.release();
    else if (this.held.isLong && this.backlog === 0) this.forgetLostLines(this.held);
  }

  /**
   * Reads the waiting output when the flood stops, or after `MAX_HOLD_MS`, because lines that are read earlier would
   * soon scroll away.
   */
  private releaseWhenQuiet(waitedMs = 0): void {
    const { fed } = this;
    const nextMs = waitedMs + QUIET_MS;
    this.holdTimer = setTimeout(() => {
      if (this.fed === fed || nextMs >= MAX_HOLD_MS) this.release();
      else this.releaseWhenQuiet(nextMs);
    }, QUIET_MS);
  }

  /**
   * Drops waiting lines that would scroll out of the history anyway. Call this when everything before them has been
   * read, because only then is it known how the screen scrolls.
   */
  private forgetLostLines(held: HeldOutput): void {
    // Drop nothing if there is a scroll region, because the rows below it don't move.
    if (this.serializer.hasScrollRegion()) return;
    // Keep the lines for the history and two more screens: one fills the screen, and the other pushes out what was on
    // it before.
    this.parsed += held.forgetAbove(SCROLLBACK_LINES + 2 * this.terminal.rows);
  }

  /** Reads the waiting output. */
  private release(): void {
    if (!this.held || this.isReleasing) return;
    this.isReleasing = true;
    clearTimeout(this.holdTimer);
    this.terminal.write("", () => {
      const { held } = this;
      this.held = null;
      this.isReleasing = false;
      if (!held || this.isDisposed) return;
      this.forgetLostLines(held);
      for (const piece of held.pieces()) this.read(piece);
    });
  }

  private read({ text, unfinished, then }: OutputPiece): void {
    this.terminal.write(text, () => {
      this.parsed += text.length;
      this.unfinished = unfinished;
      this.knownScreen = null;
      then?.();
      if (this.waiting && this.isBetweenSteps()) this.waiting.settle();
      this.onParsed();
    });
  }

  private isBetweenSteps(): boolean {
    const isRead = this.parsed >= this.snapshotFrom && this.unfinished === 0;
    return isRead && !this.serializer.isCursorOutOfReach();
  }

  private takeSnapshot(): Snapshot {
    const parsed = this.parsed - this.unfinished;
    try {
      if (!this.isDisposed) return { ...this.serializer.serialize(), parsed };
    } catch {
      // Return no text. The caller can use the output itself instead.
    }
    return { text: "", normalLength: 0, parsed };
  }

  private readScreen(): string {
    const { active } = this.terminal.buffer;
    const rows = Array.from(
      { length: this.terminal.rows },
      (_, row) => active.getLine(active.baseY + row)?.translateToString(true) ?? "",
    );
    return rows.map((row) => row.trimEnd()).join("\n");
  }
}

export function createHeadlessTerminal(
  reply: (text: string) => void,
  cols: number,
  rows: number,
): HeadlessTerminal {
  return new HeadlessTerminal(reply, cols, rows);
}

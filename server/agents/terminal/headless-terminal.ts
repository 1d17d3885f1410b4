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
 * With this many characters unread, or come in so short a time, a flood has begun: what only fills lines then waits,
 * and most is never read.
 */
const FLOOD_CHARS = 64_000;
const FLOOD_SPAN_MS = 50;
/** A flood is read when nothing more came for so long. */
const QUIET_MS = 100;
/** How far the screen may be behind one that goes on, unless somebody asks for a snapshot. */
const MAX_HOLD_MS = 1_000;
const MAX_HELD_CHARS = 16_000_000;

/** A program may stop in the middle of a sequence and never end it. */
const UNFINISHED_WAIT_MS = 250;

/** A screen, and how much of the output it shows. */
export interface Snapshot extends SerializedScreen {
  parsed: number;
}

/**
 * The screen as a terminal would draw it. It reads its input later than that arrives, so a snapshot says what
 * it covers.
 */
export class HeadlessTerminal {
  private readonly terminal: Terminal;
  private readonly serializer: ScreenSerializer;
  private readonly sequences = new SequenceFollower();
  private fed = 0;
  private parsed = 0;
  private unfinished = 0;
  /** When the present span began, and what had been fed by then. */
  private spanStart = 0;
  private spanFed = 0;
  private held: HeldOutput | null = null;
  private holdTimer: NodeJS.Timeout | undefined;
  private isReleasing = false;
  private waiting: { promise: Promise<Snapshot>; settle: () => void } | null = null;
  /** Who asked for a snapshot has missed what came before, and nobody tells it again. */
  private snapshotFrom = 0;
  private knownScreen: string | null = null;
  private isDisposed = false;
  /** Called whenever a piece of input has been read. */
  onParsed: () => void = () => undefined;

  constructor(reply: (text: string) => void, cols: number, rows: number) {
    this.terminal = new headless.Terminal({
      allowProposedApi: true,
      cols,
      rows,
      scrollback: SCROLLBACK_LINES,
    });
    // Newer widths, as tmux and agents count them; otherwise the rest of a row with an emoji is off by one.
    this.terminal.loadAddon(new Unicode11Addon());
    this.terminal.unicode.activeVersion = "11";
    this.serializer = new ScreenSerializer(this.terminal);
    answerColorQueries(this.terminal, reply);
    this.terminal.onData(reply);
  }

  /** Characters that are being read. Those of a flood that wait hold nobody up. */
  get backlog(): number {
    return this.fed - this.parsed - (this.held?.length ?? 0);
  }

  feed(text: string): void {
    if (this.isDisposed) return;
    const { begun } = this.sequences;
    const mayWait = (this.held !== null || this.isFlooded(begun)) && onlyFillsLines(begun + text);
    this.fed += text.length;
    this.pass(new OutputPiece(text, this.sequences.follow(text)), mayWait);
  }

  /** Takes effect behind the output that came before it, which was drawn for the old size. */
  resize(cols: number, rows: number): void {
    if (this.isDisposed) return;
    const then = () => {
      this.terminal.resize(cols, rows);
      cutAlternateRows(this.terminal);
    };
    this.pass(new OutputPiece("", this.sequences.length, then), false);
  }

  /** Resolves when everything that came until now has been read. */
  async drained(): Promise<void> {
    const end = this.fed;
    while (!this.isDisposed && this.parsed < end) {
      this.release();
      await new Promise<void>((resolve) => this.terminal.write("", resolve));
    }
  }

  /** The escape sequences that draw this screen and its scroll-back anew; empty when that fails. */
  serialize(): string {
    return this.takeSnapshot().text;
  }

  /**
   * The screen at the end of a piece of output that leaves no sequence half done. Cut anywhere else, the rest of
   * the sequence would show as text in front of what follows.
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

  /** The visible rows without trailing blanks. */
  screenText(): string {
    this.knownScreen ??= this.readScreen();
    return this.knownScreen;
  }

  /**
   * The same without faint letters, and without the one that the cursor stands on: a program draws its cursor into its
   * own faint words.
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

  private isFlooded(begun: string): boolean {
    const now = performance.now();
    if (now - this.spanStart >= FLOOD_SPAN_MS) {
      this.spanStart = now;
      this.spanFed = this.fed;
    }
    const isMuch = Math.max(this.fed - this.spanFed, this.backlog) > FLOOD_CHARS;
    return isMuch && begun === "" && !this.serializer.hasScrollRegion();
  }

  /** Hands a piece to the emulator, behind those that wait. */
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

  /** While a flood goes on, what is read of it is soon pushed out again. */
  private releaseWhenQuiet(waitedMs = 0): void {
    const { fed } = this;
    const nextMs = waitedMs + QUIET_MS;
    this.holdTimer = setTimeout(() => {
      if (this.fed === fed || nextMs >= MAX_HOLD_MS) this.release();
      else this.releaseWhenQuiet(nextMs);
    }, QUIET_MS);
  }

  /** To be called when everything before has been read: only then is it known how the screen scrolls. */
  private forgetLostLines(held: HeldOutput): void {
    // Below a scroll region nothing moves.
    if (this.serializer.hasScrollRegion()) return;
    // The first lines fill the screen, and the next ones push out what stood there.
    this.parsed += held.forgetAbove(SCROLLBACK_LINES + 2 * this.terminal.rows);
  }

  /** Ends the waiting. */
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
      // The output itself is still there.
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

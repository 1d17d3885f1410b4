import { Unicode11Addon } from "@xterm/addon-unicode11";
import headless, { type Terminal } from "@xterm/headless";
import { ScreenSerializer, type SerializedScreen } from "../../../common/terminal/serialize-screen.js";
import { answerColorQueries } from "./color-answers.js";
import { SequenceFollower } from "./escape-sequences.js";

/** As many lines as the page's terminals keep. */
const SCROLLBACK_LINES = 10_000;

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
  private waiting: { promise: Promise<Snapshot>; settle: () => void } | null = null;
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

  /** Characters that came but were not read yet. */
  get backlog(): number {
    return this.fed - this.parsed;
  }

  feed(text: string): void {
    if (this.isDisposed) return;
    this.fed += text.length;
    const unfinished = this.sequences.follow(text);
    this.terminal.write(text, () => {
      this.parsed += text.length;
      this.unfinished = unfinished;
      this.knownScreen = null;
      if (this.waiting && this.isBetweenSteps()) this.waiting.settle();
      this.onParsed();
    });
  }

  /** Takes effect behind the output that came before it, which was drawn for the old size. */
  resize(cols: number, rows: number): void {
    if (this.isDisposed) return;
    this.terminal.write("", () => {
      this.terminal.resize(cols, rows);
      this.knownScreen = null;
    });
  }

  /** Resolves when everything that came until now has been read. */
  drained(): Promise<void> {
    if (this.isDisposed || this.backlog === 0) return Promise.resolve();
    return new Promise((resolve) => this.terminal.write("", resolve));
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
    if (this.isDisposed || (this.backlog === 0 && this.isBetweenSteps())) {
      return Promise.resolve(this.takeSnapshot());
    }
    if (this.waiting) return this.waiting.promise;
    let settle = () => {};
    const promise = new Promise<Snapshot>((resolve) => {
      const timer = setTimeout(() => settle(), UNFINISHED_WAIT_MS);
      settle = () => {
        clearTimeout(timer);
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

  dispose(): void {
    if (this.isDisposed) return;
    this.screenText();
    this.waiting?.settle();
    this.isDisposed = true;
    this.terminal.dispose();
  }

  private isBetweenSteps(): boolean {
    return this.unfinished === 0 && !this.serializer.isCursorOutOfReach();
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
    const { buffer, cols } = this.terminal;
    const { active } = buffer;
    // The alternate screen keeps what stood to the right of its edge when it became narrower.
    const rows = Array.from(
      { length: this.terminal.rows },
      (_, row) => active.getLine(active.baseY + row)?.translateToString(true, 0, cols) ?? "",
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

import type { TerminalFrame } from "../../../server/http/terminal-message.js";
import type { RpcOutputs } from "../../kit/rpc.js";

export type TerminalAnswer = RpcOutputs["session"]["terminalBuffer"];

type DataFrame = Pick<Extract<TerminalFrame, { type: "data" }>, "data" | "offset">;

/**
 * - `screen`: everything, from the start
 * - `rest`: what has come since `offset`; new frames wait for the answer
 * - `poll`: like `rest`, but new frames are written in the meantime
 * - `history`: everything, with the lines that scrolled away in tmux
 */
export interface TerminalQuestion {
  kind: "screen" | "rest" | "poll" | "history";
  offset: number;
}

/** What the stream needs from its view. */
export interface StreamView {
  /** Asks the server. The result must go to `takeAnswer` or `takeFailure`, with the same `question` object. */
  ask(question: TerminalQuestion): void;
  /**
   * Clears the screen and writes another one. `isSameRun` is true if both are from the same program, so that the user's
   * scroll position can be kept.
   */
  replace(screen: TerminalAnswer, isSameRun: boolean): void;
  /**
   * Writes more output, and calls `noteParsed` once the emulator has processed it. Only live output may write to the
   * clipboard.
   */
  append(text: string, isLive: boolean): void;
  /** Shows the lines that scrolled away, until `endReadBack` is called. */
  showHistory(text: string): void;
}

/**
 * The emulator discards text if much more than this is waiting. Below this limit, the effect of a key press still shows
 * at once.
 */
const MAX_WAITING_CHARS = 1_000_000;

/**
 * Puts a terminal's output together. It arrives in two ways, as frames and as answers, and both can be late,
 * interrupted or start over. Positions are counted from the terminal's start. So output that continues what is shown is
 * written, without the part that overlaps, and older output is dropped. If something is missing, the stream requests
 * the whole screen.
 */
export class TerminalStream {
  /** The position up to which the view shows the output. */
  private received = 0;
  /** The last position that the output is known to have reached, even if the view doesn't show it yet. */
  private seen = 0;
  /** Whether output may be missing although no later frame would reveal the gap. */
  private isIncomplete = false;
  private run: string | null = null;
  private isAlive: boolean | null = null;
  private isConnected = false;
  /** The latest request. Answers to earlier ones are ignored. */
  private question: TerminalQuestion | null = null;
  /** The frames that wait for an answer. Null while frames are written directly. */
  private held: DataFrame[] | null = null;
  private heldChars = 0;
  /** The number of characters that were appended, but not processed by the emulator yet. */
  private waitingChars = 0;
  private isFlooded = false;
  /**
   * Whether the user reads the history, or waits for it. The view needs no output then, because the whole screen is
   * requested afterwards.
   */
  private isReadingBack = false;

  constructor(private readonly view: StreamView) {}

  /** Whether frames are waiting for an answer that won't come any more. */
  get isStuck(): boolean {
    return this.held !== null && this.question === null;
  }

  /** Starts over, for a new view, or if the server says that the shown output is no longer valid. */
  restart(): void {
    this.dropHeld();
    // The answer may be older than what is shown, so something may be missing afterwards.
    this.isIncomplete = this.run !== null;
    this.askScreen();
  }

  /** Call this when a connection opens. Frames arrive from now on, and earlier ones were missed. */
  opened(): void {
    this.isConnected = true;
    if (this.isReadingBack || this.isFlooded) return;
    // The answer that is on its way may end before the first frame, so something may be missing between them.
    if (this.question?.kind === "screen") this.isIncomplete = true;
    else this.ask("rest");
  }

  closed(): void {
    this.isConnected = false;
    this.dropHeld();
  }

  /** Call this regularly to check whether something was missed. */
  poll(): void {
    if (!this.question && !this.isFlooded) this.ask(this.held ? "screen" : "poll");
  }

  takeFrame(frame: DataFrame): void {
    this.seen = Math.max(this.seen, frame.offset);
    if (this.isReadingBack || this.isFlooded) return;
    if (!this.held && this.write(frame, true)) return;
    if (!this.held) this.ask("screen");
    this.hold(frame);
  }

  /** Returns false if the answer came too late to be used. */
  takeAnswer(question: TerminalQuestion, answer: TerminalAnswer): boolean {
    if (question !== this.question) return false;
    this.question = null;
    if (question.kind === "history") this.view.showHistory(answer.data);
    else if (!this.isReadingBack && !this.isFlooded) this.showAnswer(question, answer);
    return true;
  }

  /** Call this if a request failed. The next poll tries again, but the user has to scroll back again. */
  takeFailure(question: TerminalQuestion): void {
    if (question !== this.question) return;
    this.question = null;
    if (question.kind === "history") this.endReadBack();
  }

  /** Call this when the emulator has processed this many of the appended characters. */
  noteParsed(chars: number): void {
    this.waitingChars -= chars;
    if (!this.isFlooded || this.waitingChars > 0) return;
    this.isFlooded = false;
    this.askScreen();
  }

  readBack(): void {
    if (this.isReadingBack) return;
    this.isReadingBack = true;
    this.held = null;
    this.ask("history");
  }

  /** Returns to the current output. */
  endReadBack(): void {
    if (!this.isReadingBack) return;
    this.isReadingBack = false;
    this.askScreen();
  }

  /**
   * Requests the whole screen. Does nothing while the user reads the history or the view is flooded, because both end
   * with this request.
   */
  private askScreen(): void {
    if (!this.isReadingBack && !this.isFlooded) this.ask("screen");
  }

  private ask(kind: TerminalQuestion["kind"]): void {
    const isWhole = kind === "screen" || kind === "history";
    this.question = { kind, offset: isWhole ? 0 : this.received };
    if (kind === "screen" || kind === "rest") this.held ??= this.holdNone();
    this.view.ask(this.question);
  }

  private holdNone(): DataFrame[] {
    this.heldChars = 0;
    return [];
  }

  private hold(frame: DataFrame): void {
    this.held?.push(frame);
    this.heldChars += frame.data.length;
    if (this.heldChars > MAX_WAITING_CHARS) this.dropHeld();
  }

  private dropHeld(): void {
    this.seen = 0;
    if (!this.held || this.held.length === 0) return;
    this.held = this.holdNone();
    this.isIncomplete = true;
  }

  private showAnswer(question: TerminalQuestion, answer: TerminalAnswer): void {
    const isKnown = answer.run === this.run && answer.alive === this.isAlive;
    if (question.offset === 0) {
      const isNews = question.kind !== "poll" || !isKnown || answer.offset > this.received;
      if (isNews) this.replace(answer);
    } else {
      const isContinued = answer.offset - answer.data.length === question.offset;
      const isLive = question.kind === "poll" && this.isConnected;
      if (!isKnown || !isContinued || !this.write(answer, isLive)) {
        this.ask("screen");
        return;
      }
      this.seen = answer.offset;
    }
    this.release();
  }

  /** Writes the waiting frames, and checks whether any are missing. */
  private release(): void {
    const frames = this.held ?? [];
    this.held = null;
    for (const frame of frames) this.takeFrame(frame);
    if (this.question || this.isFlooded || (!this.isIncomplete && this.received >= this.seen)) return;
    this.isIncomplete = false;
    this.ask("rest");
  }

  private replace(screen: TerminalAnswer): void {
    const { offset, run, alive } = screen;
    const isSameRun = run === this.run;
    // Drop the waiting frames, because we can't know from which program's start they were counted.
    if (!isSameRun) this.dropHeld();
    this.run = run;
    this.isAlive = alive;
    this.received = offset;
    this.view.replace(screen, isSameRun);
  }

  /**
   * Writes the part of a frame that the view doesn't have yet. Returns false if something is missing before the frame.
   */
  private write({ data, offset }: DataFrame, isLive: boolean): boolean {
    const missing = offset - this.received;
    if (missing > data.length) return false;
    if (missing <= 0) return true;
    this.received = offset;
    this.waitingChars += missing;
    this.isFlooded = this.waitingChars > MAX_WAITING_CHARS;
    this.view.append(data.slice(-missing), isLive);
    return true;
  }
}

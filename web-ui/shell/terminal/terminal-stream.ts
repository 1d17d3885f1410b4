import type { TerminalFrame } from "../../../server/http/terminal-message.js";
import type { RpcOutputs } from "../../kit/rpc.js";

/** What `session.terminalBuffer` says. */
export type TerminalAnswer = RpcOutputs["session"]["terminalBuffer"];

type DataFrame = Pick<Extract<TerminalFrame, { type: "data" }>, "data" | "offset">;

/**
 * - `screen`: everything, from the beginning
 * - `rest`: what came since, for which the frames wait
 * - `poll`: the same, while the frames go on
 * - `history`: everything, with the lines that scrolled away in tmux
 */
export interface TerminalQuestion {
  kind: "screen" | "rest" | "poll" | "history";
  offset: number;
}

/** What the stream does with its view. */
export interface StreamView {
  /** Asks the server. What comes of it goes to `takeAnswer` or `takeFailure`, with the same object. */
  ask(question: TerminalQuestion): void;
  /** Clears the screen and writes another. `isSameRun`: of the same program, so that a reader keeps their place. */
  replace(screen: TerminalAnswer, isSameRun: boolean): void;
  /** Writes on, and calls `noteParsed` once that is read. Only what is live may write to the clipboard. */
  append(text: string, isLive: boolean): void;
  /** Shows what scrolled away, until `endReadBack`. */
  showHistory(text: string): void;
}

/** The emulator throws text away when far more waits. Below this a key still shows its effect at once. */
const MAX_WAITING_CHARS = 1_000_000;

/**
 * Puts a terminal's output together again. It comes on two ways, as frames and as answers, either of which may be
 * late, cut off or begin anew. Places in it are counted from the terminal's start, so whatever comes is written if it
 * continues what is shown, cut where it overlaps, and dropped when it is older; with a gap the whole screen is asked
 * for.
 */
export class TerminalStream {
  /** How far the view shows the output. */
  private received = 0;
  /** How far the output is known to go. */
  private seen = 0;
  /** Something was missed that no later frame would tell of. */
  private isIncomplete = false;
  private run: string | null = null;
  private isAlive: boolean | null = null;
  private isConnected = false;
  /** Only the latest question counts. */
  private question: TerminalQuestion | null = null;
  /** Frames that wait for an answer; null while they go straight on. */
  private held: DataFrame[] | null = null;
  private heldChars = 0;
  /** Appended, but not read by the emulator yet. */
  private waitingChars = 0;
  private isFlooded = false;
  private isReadingBack = false;

  constructor(private readonly view: StreamView) {}

  /** Whether frames wait for an answer that does not come any more. */
  get isStuck(): boolean {
    return this.held !== null && this.question === null;
  }

  /** Begins anew: for a new view, and when the server says that what was shown no longer holds. */
  restart(): void {
    this.dropHeld();
    // The answer may lag behind what is shown.
    this.isIncomplete = this.run !== null;
    this.askScreen();
  }

  /** Frames come from now on; those before were missed. */
  opened(): void {
    this.isConnected = true;
    if (this.isReadingBack || this.isFlooded) return;
    // The answer on its way may end before the frames begin.
    if (this.question?.kind === "screen") this.isIncomplete = true;
    else this.ask("rest");
  }

  closed(): void {
    this.isConnected = false;
    this.dropHeld();
  }

  /** Looks whether something was missed, from time to time. */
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

  /** False for an answer that came too late to count. */
  takeAnswer(question: TerminalQuestion, answer: TerminalAnswer): boolean {
    if (question !== this.question) return false;
    this.question = null;
    if (question.kind === "history") {
      this.isReadingBack = true;
      this.held = null;
      this.view.showHistory(answer.data);
    } else if (!this.isReadingBack && !this.isFlooded) this.showAnswer(question, answer);
    return true;
  }

  /** The next poll tries again. */
  takeFailure(question: TerminalQuestion): void {
    if (question === this.question) this.question = null;
  }

  /** The emulator has read so much of what was appended. */
  noteParsed(chars: number): void {
    this.waitingChars -= chars;
    if (!this.isFlooded || this.waitingChars > 0) return;
    this.isFlooded = false;
    this.askScreen();
  }

  readBack(): void {
    if (!this.isReadingBack && this.question?.kind !== "history") this.ask("history");
  }

  /** Back to the present. */
  endReadBack(): void {
    if (!this.isReadingBack && this.question?.kind !== "history") return;
    this.isReadingBack = false;
    this.askScreen();
  }

  /** Reading back and a flood both end with this question. */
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

  /** Lets the frames go on, and looks whether all of them came. */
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
    // Nobody can say from whose start they were counted.
    if (!isSameRun) this.dropHeld();
    this.run = run;
    this.isAlive = alive;
    this.received = offset;
    this.view.replace(screen, isSameRun);
  }

  /** False when something is missing before it. */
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

import { randomUUID } from "node:crypto";
import { isFresh } from "../../lib/fresh.js";
import { type ScreenActivity, ScreenReader } from "./agent-screen.js";
import type { TerminalOutput } from "./buffer-file.js";
import { hasVisibleText } from "./escape-sequences.js";
import { HandTyping } from "./hand-typing.js";
import type { HeadlessTerminal } from "./headless-terminal.js";
import { OutputWindow } from "./output-window.js";
import type { Pty } from "./pty.js";

export const TERMINAL_COLS = 80;
export const TERMINAL_ROWS = 24;

/** For this long after a resize, new text is no sign of work, because the program redraws everything. */
export const RESIZE_QUIET_MS = 3_000;

/** The program must wait while the screen is this many characters behind. */
const PAUSE_ABOVE = 256_000;
const RESUME_BELOW = 200_000;

export interface TerminalExit {
  exitCode: number;
  signal?: number;
}

export type ExitListener = (exit: TerminalExit) => void;

/** The tmux server that a terminal's program runs in. */
export interface TmuxLocation {
  socket: string;
  /** The first process in the tmux server. The agent and all its children descend from it. */
  agentPid: number | null;
}

/** One terminal: its program, its newest output and its screen. */
export class TerminalEntry {
  readonly run = randomUUID();
  readonly output = new OutputWindow();
  readonly exitListeners: ExitListener[] = [];
  alive = true;
  /** Whether the terminal is being closed. Its further output is then ignored. */
  closing = false;
  finalSnapshot: string | null = null;
  lastExit: TerminalExit | null = null;
  lastOutputAt = Date.now();
  /** When new text last appeared. Text that was redrawn after a resize doesn't count. */
  lastDataAt = Date.now();
  /** What the buffer file contains: the length of the output, or the final snapshot. */
  savedState: number | string | null = null;
  isBufferDiscarded = false;
  hand = new HandTyping({ isKnown: true });
  /** Whether a person has also typed in their own terminal, which shows the same program. */
  isTypedElsewhere = false;
  /** Whether somebody has scrolled back in tmux, and how much output there was when we asked. */
  scrolling: { total: number; isBack: boolean } | null = null;

  private readonly reader = new ScreenReader();
  private lastResizeAt = 0;
  private cols: number;
  private rows: number;
  private isPaused = false;
  /** What was typed while the program is disconnected, to be sent later. Null while it's connected. */
  private held: string[] | null;

  constructor(
    private pty: Pty,
    private readonly screen: HeadlessTerminal,
    { cols, rows }: { cols: number; rows: number },
    readonly tmux: TmuxLocation | null = null,
  ) {
    this.cols = cols;
    this.rows = rows;
    this.held = tmux && [];
    screen.onParsed = () => this.resumeWhenCaughtUp();
  }

  get pid(): number {
    return this.pty.pid;
  }

  get size() {
    return { cols: this.cols, rows: this.rows };
  }

  /** Keeps what is typed until the program is connected again. */
  disconnect(): void {
    this.held ??= [];
  }

  reconnect(pty: Pty): void {
    this.pty = pty;
    this.isPaused = false;
    // tmux sends the whole screen again, which is no sign of work.
    this.expectRedraw();
  }

  /**
   * Stores new output and updates the screen. Returns false if the terminal is being closed, because its output is then
   * ignored.
   */
  receive(chunk: string): boolean {
    if (this.closing) return false;
    const now = Date.now();
    if (this.held) this.typeHeld(this.held);
    this.output.append(chunk);
    this.lastOutputAt = now;
    this.screen.feed(chunk);
    if (!isFresh(this.lastResizeAt, RESIZE_QUIET_MS, now) && hasVisibleText(chunk)) this.lastDataAt = now;
    if (!this.isPaused && this.screen.backlog > PAUSE_ABOVE) {
      this.isPaused = true;
      this.pty.pause();
    }
    return true;
  }

  /** Passes on what a person types. */
  type(text: string): void {
    this.hand.take(text, text.includes("\r") && this.asksSomething());
    this.write(text);
  }

  write(text: string): void {
    if (this.held) this.held.push(text);
    else this.attempt(() => this.pty.write(text));
  }

  resize(cols: number, rows: number): void {
    const isPossible = cols >= 1 && rows >= 1;
    if (!isPossible || (cols === this.cols && rows === this.rows)) return;
    this.cols = cols;
    this.rows = rows;
    this.expectRedraw();
    this.attempt(() => this.pty.resize(cols, rows));
    this.screen.resize(cols, rows);
  }

  expectRedraw(): void {
    this.lastResizeAt = Date.now();
  }

  screenText(): string {
    return this.screen.screenText();
  }

  brightText(): string {
    return this.screen.brightText();
  }

  asksSomething(): boolean {
    return this.reader.asksSomething(this.screenText());
  }

  activity(): ScreenActivity {
    return this.reader.activity(this.screenText(), Date.now() - this.lastDataAt);
  }

  isScreenIdle(): boolean {
    return this.reader.isIdle(this.screenText());
  }

  /**
   * Returns the output after `offset`. If the viewer has seen nothing, or if a part of that output is no longer kept,
   * returns the whole screen.
   */
  async since(offset: number): Promise<TerminalOutput> {
    const { output, run } = this;
    const { total } = output;
    if (offset > output.start && offset <= total) {
      return { data: output.tail(total - offset), offset: total, run };
    }
    if (this.finalSnapshot) return { data: this.finalSnapshot, offset: total, run };
    const { text, parsed } = await this.screen.snapshot();
    return text ? { data: text, offset: parsed, run } : { data: output.text(), offset: output.total, run };
  }

  /** Returns the screen below `history`, the lines that have scrolled away in tmux. */
  async sinceHistory(history: string): Promise<TerminalOutput> {
    const { text, parsed, normalLength } = await this.screen.snapshot();
    return { data: history + text.slice(normalLength), offset: parsed, run: this.run };
  }

  /** Returns the screen and its history after all output has been read. */
  async lastScreen(): Promise<string> {
    await this.screen.drained();
    return this.screen.serialize();
  }

  /** Releases the terminal's screen. Call this when the program is gone, or no longer matters. */
  retire(): void {
    this.alive = false;
    this.screen.dispose();
  }

  hangUp(): void {
    this.attempt(() => this.pty.kill());
  }

  /** Writes what was typed before there was any output, because a tmux client ignores what it gets that early. */
  private typeHeld(held: readonly string[]): void {
    this.held = null;
    for (const text of held) this.write(text);
  }

  private resumeWhenCaughtUp(): void {
    if (!this.isPaused || this.screen.backlog > RESUME_BELOW) return;
    this.isPaused = false;
    this.pty.resume();
  }

  /** Runs an action on the terminal. Ignores its failure, because the terminal may just have ended. */
  private attempt(action: () => void): void {
    try {
      action();
    } catch {
      // Do nothing, because the terminal's end is reported separately.
    }
  }
}

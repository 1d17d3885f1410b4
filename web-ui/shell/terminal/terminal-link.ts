import { askTerminalBuffer } from "./ask-server.js";
import { TerminalConnection } from "./connection.js";
import { terminalDebugLogger } from "./debug-log.js";
import {
  type StreamView,
  type TerminalAnswer,
  type TerminalQuestion,
  TerminalStream,
} from "./terminal-stream.js";
import { HeldKeys, inputPieces } from "./typed-text.js";

const POLL_MS = 1_000;
/** Polls less often with a connection, because hardly anything can be missed then. */
const CONNECTED_POLL_MS = 5_000;
/**
 * How long a new connection waits for the server to confirm that a program is running. After that, typed text is sent
 * anyway.
 */
const LONGEST_DOUBT_MS = 1_000;

/** How long a connection must be missing before the user is told. A restart of the server takes less time. */
const INTERRUPTED_MS = 5_000;

/** The emulator's reports of the focus and the mouse. They aren't kept for later, because the user didn't type them. */
const REPORT = /^\x1b\[(?:[IO]$|<|M)/;

const debug = terminalDebugLogger("terminal:ws");

export interface TerminalState {
  isAlive: boolean;
  /** Whether nothing is left of the terminal's output. */
  isEmpty: boolean;
}

export interface LinkEvents extends Omit<StreamView, "ask"> {
  stateChanged(state: TerminalState): void;
  /** Asks the view to report its size, because the server may not have one for this terminal yet. */
  sizeWanted(): void;
  /** Called when the user has typed, although no program is running that could receive it. */
  idleKeyTyped(): void;
  /** Says whether there has been no connection for a while. Without one, typed text is only kept for a moment. */
  interrupted(isInterrupted: boolean): void;
}

/** Connects a view with its terminal on the server: passes on the output, the typed text and the view's size. */
export class TerminalLink {
  private readonly stream: TerminalStream;
  private readonly connection: TerminalConnection;
  private readonly held = new HeldKeys(() => debug("input dropped — ws not open", this.connection.state));
  private readonly polling: ReturnType<typeof setInterval>;
  private request: AbortController | null = null;
  private polledAt = Number.NEGATIVE_INFINITY;
  /**
   * Whether a program is running in the terminal. Null on a new connection, because a restarted server first has to
   * find the program again. If the server doesn't report anything in time, this becomes true.
   */
  private isAlive: boolean | null = null;
  private connectedAt = performance.now();
  private isCutOff = false;
  private run: string | null = null;
  private doubt: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly taskId: string,
    private readonly events: LinkEvents,
  ) {
    this.stream = new TerminalStream({
      ask: (question) => void this.ask(question),
      replace: events.replace,
      append: events.append,
      showHistory: events.showHistory,
    });
    this.connection = new TerminalConnection(taskId, {
      debug,
      opened: () => this.opened(),
      closed: () => this.stream.closed(),
      received: (frame) => {
        if (frame.type === "data") this.stream.takeFrame(frame);
        else if (frame.type === "reset") this.stream.restart();
      },
    });
    this.polling = setInterval(() => this.poll(), POLL_MS);
  }

  /** Call this once the view can show something. */
  start(): void {
    this.stream.restart();
    this.connection.connect();
  }

  connect(): void {
    this.connection.connect();
  }

  type(text: string): void {
    const isReport = REPORT.test(text);
    if (!isReport) this.stream.endReadBack();
    if (this.connection.isOpen && this.isAlive) this.send(text);
    else if (!isReport) {
      this.held.add(text);
      this.connection.connect();
      if (this.isAlive === false) this.events.idleKeyTyped();
    }
  }

  reportSize(cols: number, rows: number): void {
    this.connection.send({ type: "resize", taskId: this.taskId, cols, rows });
  }

  noteParsed(chars: number): void {
    this.stream.noteParsed(chars);
  }

  readBack(): void {
    this.stream.readBack();
  }

  endReadBack(): void {
    this.stream.endReadBack();
  }

  dispose(): void {
    clearInterval(this.polling);
    clearTimeout(this.doubt);
    this.request?.abort();
    this.connection.dispose();
  }

  private noteConnection(now: number): void {
    if (this.connection.isOpen) this.connectedAt = now;
    const isInterrupted = now - this.connectedAt >= INTERRUPTED_MS;
    if (isInterrupted === this.isCutOff) return;
    this.isCutOff = isInterrupted;
    this.events.interrupted(isInterrupted);
  }

  private opened(): void {
    this.noteConnection(performance.now());
    this.events.sizeWanted();
    this.stream.opened();
    this.isAlive = null;
    clearTimeout(this.doubt);
    this.doubt = setTimeout(() => this.takeKeys(true), LONGEST_DOUBT_MS);
  }

  private poll(): void {
    // Don't use the system clock, because it may be set back by hours.
    const now = performance.now();
    this.noteConnection(now);
    const isDue = now - this.polledAt >= CONNECTED_POLL_MS - POLL_MS / 2;
    if (!isDue && this.connection.isOpen && !this.stream.isStuck) return;
    this.polledAt = now;
    this.stream.poll();
  }

  private async ask(question: TerminalQuestion): Promise<void> {
    // The answer to the previous request is no longer needed.
    this.request?.abort();
    const request = new AbortController();
    this.request = request;
    const answer = await askTerminalBuffer(this.taskId, question, request.signal).catch(() => null);
    if (request.signal.aborted) return;
    if (answer) this.takeAnswer(question, answer);
    else this.stream.takeFailure(question);
  }

  private takeAnswer(question: TerminalQuestion, answer: TerminalAnswer): void {
    if (!this.stream.takeAnswer(question, answer)) return;
    const { alive, data, run } = answer;
    // Only ask for this view's size if the terminal is new, because it has none yet. Any other reset may come from
    // another window's size, and two windows that both responded with their own size would never stop.
    if (this.run !== null && run !== this.run) this.events.sizeWanted();
    this.run = run;
    this.events.stateChanged({ isAlive: alive, isEmpty: question.offset === 0 && data === "" });
    this.takeKeys(alive);
  }

  private takeKeys(isAlive: boolean): void {
    clearTimeout(this.doubt);
    this.isAlive = isAlive;
    if (!isAlive || !this.connection.isOpen) return;
    const texts = this.held.take();
    for (const text of texts) this.send(text);
  }

  private send(text: string): void {
    for (const data of inputPieces(text)) this.connection.send({ type: "input", taskId: this.taskId, data });
  }
}

import { isFresh } from "../../lib/fresh.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { logFailure } from "../../lib/log.js";
import { assertPlainName } from "../../lib/plain-name.js";
import { terminalLines } from "./agent-shell.js";
import { bufferPath, readBuffer, removeBuffer, type TerminalOutput, writeBuffer } from "./buffer-file.js";
import { plainText } from "./escape-sequences.js";
import { HandTyping } from "./hand-typing.js";
import { openTerminal, type TerminalEvents, tmuxClient } from "./open-terminal.js";
import { endProcesses, processTree } from "./process-tree.js";
import { assertMayStart, type ResolvedStart, resolveStart, type TerminalSpawnOptions } from "./spawn-form.js";
import type { ExitListener, TerminalEntry, TerminalExit, TmuxLocation } from "./terminal-entry.js";
import { AGENT_CARD, envWithoutCard, filterTerminalEnv } from "./terminal-env.js";
import {
  endTmuxScrolling,
  isTmuxAvailable,
  isTmuxScrolledBack,
  pasteIntoTmux,
  prepareTmuxPage,
  redrawTmuxClients,
  tmuxHistory,
  tmuxSocket,
} from "./tmux.js";
import { endTmuxTerminal, startInTmux } from "./tmux-terminal.js";

export { diskBufferSince, type TerminalOutput } from "./buffer-file.js";

/** The terminal where the agent program itself is installed and signed in. */
export const CLAUDE_SETUP_TERMINAL_ID = "__claude_setup__";

/** How long an ended terminal stays in memory. After that, only its saved output can be read. */
const EXITED_ENTRY_TTL_MS = 300_000;
const IDLE_MS = 15_000;
/** A text of up to this size always reaches a program in one piece. */
const READ_AT_ONCE_BYTES = 1_000;

export function isShellTerminalId(id: string): boolean {
  return id.startsWith("__shell__") || id.startsWith("__focus_shell__");
}

interface LiveListener {
  /** Receives each piece of output, and how much the terminal has produced by its end. */
  data(text: string, offset: number): void;
  /** Called when a new terminal has replaced the one with this id. */
  reset(): void;
}

/**
 * Runs all interactive programs of the server in terminals: agents, shells and the agent's installation. Starting and
 * ending a program take time, so each terminal does them one after another.
 */
export class TerminalManager {
  private readonly terminals = new Map<string, TerminalEntry>();
  private readonly live = new Map<string, Set<LiveListener>>();
  private readonly changes = new KeyedQueue();
  private readonly files = new KeyedQueue();

  install(id: string, entry: TerminalEntry): void {
    this.terminals.set(id, entry);
    for (const listener of [...(this.live.get(id) ?? [])]) listener.reset();
  }

  /** Passes output to the viewers, unless its terminal was replaced. */
  emitLive(id: string, entry: TerminalEntry, text: string): void {
    if (this.terminals.get(id) !== entry) return;
    const offset = entry.output.total;
    for (const listener of this.live.get(id) ?? []) listener.data(text, offset);
  }

  addLive(id: string, listener: LiveListener): () => void {
    const listeners = this.live.get(id) ?? new Set();
    this.live.set(id, listeners.add(listener));
    return () => {
      listeners.delete(listener);
      if (listeners.size === 0 && this.live.get(id) === listeners) this.live.delete(id);
    };
  }

  /** Starts a program in a new terminal. First ends what ran under this id. */
  spawn(
    id: string,
    command: string,
    args: readonly string[] = [],
    options: TerminalSpawnOptions = {},
  ): Promise<void> {
    return this.change(id, async () => {
      if (id !== CLAUDE_SETUP_TERMINAL_ID) await assertMayStart(command, args, options);
      await this.end(id);
      await this.cleanBufferFromDisk(id);
      const cwd = options.cwd ?? process.cwd();
      const start = resolveStart(command, args, options);
      if (options.withoutCard) start.env = envWithoutCard(start.env);
      if (options.card) start.env = { ...start.env, [AGENT_CARD]: options.card };
      const tmux =
        options.useTmux && (await isTmuxAvailable())
          ? await startInTmux(id, start, cwd, options.tmuxSetup)
          : null;
      await this.open(id, tmux ? tmuxClient(tmux.socket, start.env) : start, cwd, tmux);
    });
  }

  /** Reconnects to a program that kept running in tmux while no server ran. */
  attachExisting(
    id: string,
    socket: string,
    options: Pick<TerminalSpawnOptions, "cwd" | "env"> = {},
  ): Promise<void> {
    return this.change(id, async () => {
      if (this.terminals.get(id)?.tmux?.socket === socket) this.letGo(id);
      else await this.end(id);
      const agentPid = await prepareTmuxPage(socket);
      const client = tmuxClient(socket, filterTerminalEnv(options.env ?? process.env));
      await this.open(id, client, options.cwd ?? process.cwd(), { socket, agentPid });
      const entry = this.terminals.get(id);
      if (entry) entry.hand = new HandTyping({ isKnown: false });
    });
  }

  /** Disconnects from a program in tmux, which keeps running. Ends any other program. */
  detach(id: string): Promise<void> {
    return this.change(id, async () => {
      if (this.terminals.get(id)?.tmux) this.letGo(id);
      else await this.end(id);
    });
  }

  /** Ends the terminal for good, but keeps its last screen readable. */
  killSession(id: string): Promise<void> {
    return this.change(id, () => this.end(id, { keepScreen: true }));
  }

  /** Disconnects from all programs before the server stops. Those in tmux keep running, all others end. */
  async detachAll(): Promise<void> {
    await Promise.all(this.list().map((id) => this.detach(id)));
    this.terminals.clear();
  }

  has(id: string): boolean {
    return this.terminals.has(id);
  }

  isAlive(id: string): boolean {
    return this.terminals.get(id)?.alive ?? false;
  }

  list(): string[] {
    return [...this.terminals.keys()];
  }

  /** Returns for each living terminal the process from which all others in it descend. */
  listLivePids(): number[] {
    const living = [...this.terminals.values()].filter((entry) => entry.alive);
    return living.map(({ pid, tmux }) => tmux?.agentPid ?? pid);
  }

  write(id: string, text: string): void {
    const entry = this.living(id);
    // This Enter also sends what a person has typed into the input box, so that no longer counts as unsent.
    if (text === "\r" && entry && !entry.asksSomething()) entry.hand.sent();
    entry?.write(text);
  }

  /** Writes a text of any length, so that the program gets it in one piece. */
  async paste(id: string, text: string): Promise<void> {
    const entry = this.living(id);
    const isLong = Buffer.byteLength(text) > READ_AT_ONCE_BYTES;
    if (entry?.tmux && isLong && (await pasteIntoTmux(entry.tmux.socket, text))) return;
    if (entry === this.living(id)) entry?.write(text);
  }

  /** Passes on what a person types. What Plenara writes by itself goes through `write`. */
  type(id: string, text: string): void {
    this.living(id)?.type(text);
  }

  /**
   * Returns how often a person has typed into this terminal, and whether any of it is unsent. If a person types in
   * their own terminal, only `endScrolling` notices that, and it always counts as unsent.
   */
  handTyping(id: string): Pick<HandTyping, "count" | "isUnsent"> {
    const entry = this.living(id);
    if (!entry) return { count: 0, isUnsent: false };
    const { hand, isTypedElsewhere } = entry;
    return { count: hand.count, isUnsent: hand.isUnsent || isTypedElsewhere };
  }

  quietFor(id: string, ms: number): boolean {
    const entry = this.living(id);
    return !entry || !isFresh(entry.lastOutputAt, ms);
  }

  resize(id: string, cols: number, rows: number): void {
    this.living(id)?.resize(cols, rows);
  }

  redraw(id: string): void {
    const entry = this.living(id);
    if (!entry?.tmux) return;
    entry.expectRedraw();
    void redrawTmuxClients(entry.tmux.socket);
  }

  onDataLive(id: string, data: LiveListener["data"], reset: LiveListener["reset"]): () => void {
    return this.addLive(id, { data, reset });
  }

  onData(id: string, data: LiveListener["data"], reset: LiveListener["reset"]): () => void {
    const output = this.terminals.get(id)?.output;
    if (output && !output.isEmpty) data(output.text(), output.total);
    return this.onDataLive(id, data, reset);
  }

  /** Calls the listener once when the program ends by itself, or at once if it has already ended. */
  onExit(id: string, listener: ExitListener): void {
    const entry = this.terminals.get(id);
    if (!entry) return;
    if (entry.alive) entry.exitListeners.push(listener);
    else listener(entry.lastExit ?? { exitCode: 0 });
  }

  /**
   * Checks whether the program has nothing to do, or has ended. False while it asks a question, and while a person
   * scrolls back, because the screen then doesn't change.
   */
  async isIdle(id: string, thresholdMs = IDLE_MS): Promise<boolean> {
    const entry = this.terminals.get(id);
    if (!entry?.alive) return entry !== undefined;
    if (isFresh(entry.lastDataAt, thresholdMs) || !entry.isScreenIdle()) return false;
    return !entry.tmux || !(await this.isScrolledBack(entry, entry.tmux.socket));
  }

  needsInput(id: string): boolean {
    return this.living(id)?.activity() === "waiting";
  }

  /** Checks on the screen whether the agent is in the middle of something. */
  isWorking(id: string): boolean {
    return this.living(id)?.activity() === "working";
  }

  /** Ends a person's scrolling in tmux. Otherwise tmux would take the keys that are typed next. */
  async endScrolling(id: string): Promise<void> {
    const entry = this.living(id);
    if (entry?.tmux) entry.isTypedElsewhere = await endTmuxScrolling(entry.tmux.socket);
  }

  tailText(id: string, count: number): string {
    const entry = this.terminals.get(id);
    return entry ? plainText(this.getBufferTail(entry, count)) : "";
  }

  screenText(id: string): string {
    return this.terminals.get(id)?.screenText() ?? "";
  }

  /** Returns the last screen of an ended program, with the lines above it. */
  finalText(id: string): string {
    return plainText(this.terminals.get(id)?.finalSnapshot ?? "");
  }

  /** Returns the screen without faint text, such as an agent's suggestions. */
  brightText(id: string): string {
    return this.terminals.get(id)?.brightText() ?? "";
  }

  getBuffer(id: string): string {
    return this.terminals.get(id)?.output.text() ?? "";
  }

  /**
   * Returns the output after `offset`, or the whole screen if the viewer has seen nothing or too little. With
   * `history`, a terminal in tmux also returns the lines that have scrolled away there.
   */
  async getBufferSince(
    id: string,
    offset: number,
    { history = false }: { history?: boolean } = {},
  ): Promise<TerminalOutput> {
    const entry = this.terminals.get(id);
    if (!entry) return { data: "", offset: 0, run: "" };
    if (!history || !entry.tmux || !entry.alive) return entry.since(offset);
    const lines = await tmuxHistory(entry.tmux.socket, { joinWrapped: true });
    return entry.sinceHistory(terminalLines(lines));
  }

  getBufferTail(entry: TerminalEntry, count: number): string {
    return entry.output.tail(count);
  }

  /** Ends the terminal and everything that runs in it. */
  kill(id: string): Promise<void> {
    return this.change(id, () => this.end(id));
  }

  async killAll(): Promise<void> {
    await Promise.all(this.list().map((id) => this.kill(id)));
    this.terminals.clear();
  }

  getPid(id: string): number | undefined {
    return this.terminals.get(id)?.pid;
  }

  /** Checks whether the program keeps running when this server ends. */
  isInTmux(id: string): boolean {
    return Boolean(this.terminals.get(id)?.tmux);
  }

  getBufferPath(id: string): string {
    return bufferPath(id);
  }

  /**
   * Writes the output to the disk if it has changed since the last time. Never saves shells or the agent's
   * installation. For a running program in tmux, writes its lines, because tmux's output places text at positions of one
   * window size, and would be unreadable in any other.
   */
  async saveBufferToDisk(id: string): Promise<void> {
    const entry = this.terminals.get(id);
    if (!entry || entry.output.isEmpty || isShellTerminalId(id) || id === CLAUDE_SETUP_TERMINAL_ID) return;
    const mayWrite = () => this.terminals.get(id) === entry && !entry.isBufferDiscarded;
    await this.files.run(id, async () => {
      const state = entry.finalSnapshot ?? entry.output.total;
      if (state === entry.savedState || !mayWrite()) return;
      const lines = entry.tmux && entry.alive ? await lastScreen(entry).catch(() => "") : "";
      const text = entry.finalSnapshot ?? (lines || entry.output.text());
      const isWritten = await writeBuffer(id, text, mayWrite).catch(() => false);
      if (isWritten) entry.savedState = state;
    });
  }

  async loadBufferFromDisk(id: string): Promise<string> {
    return id === CLAUDE_SETUP_TERMINAL_ID ? "" : readBuffer(id);
  }

  /** Deletes the saved output, and prevents the current terminal from saving it again. */
  cleanBufferFromDisk(id: string): Promise<void> {
    const entry = this.terminals.get(id);
    if (entry) entry.isBufferDiscarded = true;
    return this.files.run(id, () => removeBuffer(id));
  }

  private change(id: string, task: () => Promise<void>): Promise<void> {
    assertPlainName(id, "terminal id");
    return this.changes.run(id, task);
  }

  private living(id: string): TerminalEntry | null {
    const entry = this.terminals.get(id);
    return entry?.alive ? entry : null;
  }

  private async open(
    id: string,
    start: ResolvedStart,
    cwd: string,
    tmux: TmuxLocation | null,
  ): Promise<void> {
    const events: TerminalEvents = {
      output: (entry, chunk) => this.emitLive(id, entry, chunk),
      end: (entry, exit, screen) => this.ended(id, entry, exit, screen),
    };
    this.install(id, await openTerminal(id, start, cwd, tmux, events));
  }

  private ended(id: string, entry: TerminalEntry, exit: TerminalExit, screen: string): void {
    if (!entry.alive) return;
    entry.lastExit = exit;
    entry.finalSnapshot = screen || null;
    this.retire(id, entry);
    for (const listener of entry.exitListeners) {
      try {
        listener(exit);
      } catch (error) {
        logFailure("terminal", `after the end of ${id}`, error);
      }
    }
  }

  private async end(id: string, { keepScreen = false } = {}): Promise<void> {
    const entry = this.terminals.get(id);
    if (id === CLAUDE_SETUP_TERMINAL_ID) this.terminals.delete(id);
    if (!entry?.alive) {
      // Something may still be running in tmux: an earlier server's agent, or a window that a person opened.
      const socket = entry ? entry.tmux?.socket : tmuxSocket(id);
      if (keepScreen && socket && !isShellTerminalId(id)) await endTmuxTerminal(socket);
      return;
    }
    entry.alive = false;
    if (keepScreen) {
      entry.closing = true;
      entry.finalSnapshot = (await lastScreen(entry)) || null;
    }
    await this.retire(id, entry);
    const processes = entry.tmux ? [] : await processTree([entry.pid]);
    entry.hangUp();
    await (entry.tmux ? endTmuxTerminal(entry.tmux.socket) : endProcesses(processes));
  }

  private retire(id: string, entry: TerminalEntry): Promise<void> {
    entry.retire();
    const saved = this.saveBufferToDisk(id);
    // If an installation failed, its screen shows the reason. Keep it until the next installation, or until somebody
    // closes it.
    if (id !== CLAUDE_SETUP_TERMINAL_ID) {
      setTimeout(() => {
        if (this.terminals.get(id) === entry) this.terminals.delete(id);
      }, EXITED_ENTRY_TTL_MS).unref();
    }
    return saved;
  }

  private letGo(id: string): void {
    const entry = this.terminals.get(id);
    entry?.retire();
    entry?.hangUp();
    this.terminals.delete(id);
  }

  /** Asks tmux only after new output, because the screen is redrawn whenever scrolling starts or ends. */
  private async isScrolledBack(entry: TerminalEntry, socket: string): Promise<boolean> {
    const { total } = entry.output;
    if (entry.scrolling?.total !== total)
      entry.scrolling = { total, isBack: await isTmuxScrolledBack(socket) };
    return entry.scrolling.isBack;
  }
}

/** Returns the last screen. In tmux, this includes all lines that have scrolled away. */
async function lastScreen(entry: TerminalEntry): Promise<string> {
  // Viewers can have fewer columns, so lines that tmux has wrapped have to be whole again.
  const lines = entry.tmux ? await tmuxHistory(entry.tmux.socket, { joinWrapped: true }) : "";
  return terminalLines(lines) || entry.lastScreen();
}

import { constants } from "node:os";
import { logFailure } from "../../lib/log.js";
import { wait } from "../../lib/wait.js";
import { noteTerminalFolder } from "./agent-folders.js";
import { type AgentEnd, readAgentEnd } from "./agent-shell.js";
import { agentEndPath } from "./buffer-file.js";
import type { Pty } from "./pty.js";
import type { ResolvedStart } from "./spawn-form.js";
import {
  TERMINAL_COLS,
  TERMINAL_ROWS,
  TerminalEntry,
  type TerminalExit,
  type TmuxLocation,
} from "./terminal-entry.js";
import { attachPageArgs, prepareTmuxPage, tmuxHasSession, tmuxPath, tmuxWindowSize } from "./tmux.js";

/** If a connection to tmux ends this early, it has failed. We then wait longer before each further attempt. */
const SHORT_CONNECTION_MS = 1_000;
const FIRST_PAUSE_MS = 250;
const LONGEST_PAUSE_MS = 10_000;

const UNKNOWN_END: AgentEnd = { exitCode: -1, screen: "" };

export interface TerminalEvents {
  output(entry: TerminalEntry, chunk: string): void;
  /** Called when the program has ended by itself. `screen` is what it showed last. */
  end(entry: TerminalEntry, exit: TerminalExit, screen: string): void;
}

/** Returns how to connect a new pseudo-terminal to a program that runs in tmux. */
export function tmuxClient(socket: string, env: Record<string, string>): ResolvedStart {
  return { command: tmuxPath(), args: attachPageArgs(socket), env };
}

/**
 * Starts a program in a pseudo-terminal, or a tmux client if the program already runs in tmux. A client can end while
 * the program continues, for example if a user detaches it. A new client then replaces it unnoticed.
 */
export async function openTerminal(
  id: string,
  start: ResolvedStart,
  cwd: string,
  tmux: TmuxLocation | null,
  events: TerminalEvents,
): Promise<TerminalEntry> {
  // Import these late, because commands that only read records create a terminal manager, too.
  const [{ openPty }, { createHeadlessTerminal }] = await Promise.all([
    import("./pty.js"),
    import("./headless-terminal.js"),
  ]);
  const { command, args, env } = start;
  const words = start.windowsVerbatimArguments ? args.join(" ") : args;
  const open = (size: { cols: number; rows: number }) => openPty(command, words, { cwd, env, ...size });
  let pause = 0;

  function follow(pty: Pty): void {
    const began = Date.now();
    pty.onData((chunk) => {
      if (entry.receive(chunk)) events.output(entry, chunk);
    });
    pty.onExit((exit) => {
      const isShort = Date.now() - began < SHORT_CONNECTION_MS;
      pause = isShort ? Math.min(pause * 2 || FIRST_PAUSE_MS, LONGEST_PAUSE_MS) : 0;
      void (tmux ? lostClient(tmux) : ended(exit)).catch((error: unknown) => {
        logFailure("terminal", `${id} was lost`, error);
        events.end(entry, { exitCode: UNKNOWN_END.exitCode }, "");
      });
    });
  }

  async function ended({ exitCode, signal }: TerminalExit): Promise<void> {
    if (!entry.alive) return;
    events.end(entry, signal ? { exitCode: 128 + signal, signal } : { exitCode }, await entry.lastScreen());
  }

  async function lostClient({ socket }: TmuxLocation): Promise<void> {
    if (!entry.alive) return;
    entry.disconnect();
    const end = await findAgentEnd(id, socket);
    if (end) {
      events.end(entry, exitOf(end), end.screen);
      return;
    }
    await wait(pause, { unref: true });
    if (entry.alive) await prepareTmuxPage(socket);
    if (!entry.alive) return;
    const next = open(entry.size);
    entry.reconnect(next);
    follow(next);
  }

  // Use the current size of the agent's window. With fewer columns, tmux would wrap the agent's lines and push those
  // above them out of its screen for good.
  const living = tmux && (await tmuxWindowSize(tmux.socket));
  const size = living ?? { cols: TERMINAL_COLS, rows: TERMINAL_ROWS };
  const pty = open(size);
  const screen = createHeadlessTerminal((reply) => entry.write(reply), size.cols, size.rows);
  const entry = new TerminalEntry(pty, screen, size, tmux);
  if (!tmux) noteTerminalFolder(entry, cwd);
  follow(pty);
  return entry;
}

/**
 * Returns how an agent ended. Null while it's running. If it ended without a record, it was killed together with its
 * tmux server.
 */
async function findAgentEnd(id: string, socket: string): Promise<AgentEnd | null> {
  const path = agentEndPath(id);
  const noted = await readAgentEnd(path);
  if (noted || (await tmuxHasSession(socket))) return noted;
  return (await readAgentEnd(path)) ?? UNKNOWN_END;
}

/** Returns how the agent ended. The shell around it reports a signal as 128 plus the signal's number. */
function exitOf({ exitCode }: AgentEnd): TerminalExit {
  const signal = exitCode - 128;
  return Object.values<number>(constants.signals).includes(signal) ? { exitCode, signal } : { exitCode };
}

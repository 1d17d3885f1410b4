import { spawn } from "node:child_process";
import {
  applyUserKeys,
  attachArgs,
  tmuxPath,
  tmuxSocket,
  WITHOUT_SETTINGS,
} from "../../server/agents/terminal/tmux.js";

/** What we need of the user's terminal to follow its size. */
export interface SizedTerminal {
  columns: number;
  rows: number;
  on(event: "resize", listener: () => void): unknown;
  off(event: "resize", listener: () => void): unknown;
}

const OPEN_LIMIT_MS = 2_000;

/**
 * Keeps the server's view of an agent as large as the user's terminal, because both show the same screen. Returns a
 * function that stops this. Doesn't print connection errors, because tmux is using the terminal.
 */
export async function followTerminalSize(
  port: number,
  cardId: string,
  terminal: SizedTerminal,
): Promise<() => void> {
  const { WebSocket } = await import("ws");
  const socket = new WebSocket(`ws://127.0.0.1:${port}/ws/terminal`, { handshakeTimeout: OPEN_LIMIT_MS });
  socket.on("error", () => undefined);
  const isOpen = await new Promise<boolean>((resolve) => {
    socket.once("open", () => resolve(true));
    socket.once("close", () => resolve(false));
  });
  if (!isOpen) return () => undefined;

  const sendSize = () =>
    new Promise<void>((resolve) => {
      const { columns: cols, rows } = terminal;
      // This also resolves if the connection is gone, because `send` calls back even then.
      socket.send(JSON.stringify({ type: "resize", taskId: cardId, cols, rows }), () => resolve());
    });
  await sendSize();
  const follow = () => void sendSize();
  terminal.on("resize", follow);
  return () => {
    terminal.off("resize", follow);
    // A normal close would wait for a response from a server that may be gone.
    socket.terminate();
  };
}

/** Runs a program in this terminal until it ends. Returns its exit code. */
export function spawnAttached(
  command: string,
  args: readonly string[],
  env: NodeJS.ProcessEnv,
): Promise<number> {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, { stdio: "inherit", env });
    child.once("error", reject);
    child.once("exit", (code) => resolve(code ?? 1));
  });
}

/** Shows a card's agent in this terminal until the user leaves it or the agent ends. */
export async function attachToAgent(cardId: string, port: number): Promise<number> {
  const stopFollowing = await followTerminalSize(port, cardId, process.stdout);
  try {
    const { TMUX: _, ...env } = process.env;
    // Pass `-u`, otherwise tmux would draw "_" instead of the agent's symbols if the user's locale isn't UTF-8.
    const words = ["-u", ...WITHOUT_SETTINGS, ...attachArgs(tmuxSocket(cardId))];
    return await spawnAttached(tmuxPath(), words, env);
  } finally {
    stopFollowing();
  }
}

/** Lets the user press their own tmux keys in the agent's session. Returns the prefix key, usually "Ctrl-b". */
export async function tmuxPrefix(cardId: string): Promise<string> {
  return (await applyUserKeys(tmuxSocket(cardId))).replace(/^C-/, "Ctrl-");
}

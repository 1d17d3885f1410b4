import { realpath } from "node:fs/promises";
import { isInside } from "../../lib/paths-inside.js";
import { runProcess } from "../../lib/process/run-process.js";
import { tmuxSockets } from "./dead-sockets.js";

/** The folders of programs that run without tmux, in this process's own terminals. */
const here = new Map<{ readonly alive: boolean }, string>();

export function noteTerminalFolder(terminal: { readonly alive: boolean }, folder: string): void {
  for (const known of here.keys()) if (!known.alive) here.delete(known);
  here.set(terminal, folder);
}

/** Lists the folders where the sessions started, and those where they are now. */
const LIST_FOLDERS =
  'for socket in "$@"; do tmux -L "$socket" list-panes -a -F "#{session_path}" 2>/dev/null; ' +
  'tmux -L "$socket" list-panes -a -F "#{pane_current_path}" 2>/dev/null; done; :';

/**
 * Checks whether an agent, or a shell next to one, works in a folder. Includes agents of cards and of Focus, also those
 * that other processes started. We can't go by the names of sessions, because they don't say where an agent works.
 */
export async function isAgentIn(folder: string): Promise<boolean> {
  const [wanted, ...folders] = await Promise.all([folder, ...(await foldersInUse())].map(realPathOrItself));
  return wanted !== undefined && folders.some((used) => isInside(used, wanted));
}

async function foldersInUse(): Promise<string[]> {
  const own = [...here].filter(([terminal]) => terminal.alive).map(([, folder]) => folder);
  const sockets = await tmuxSockets();
  if (sockets.length === 0) return own;
  const { code, stdout, stderr } = await runProcess("/bin/sh", ["-c", LIST_FOLDERS, "plenara", ...sockets]);
  // Throw if tmux doesn't answer, otherwise it would look as if no agent worked in the folder.
  if (code !== 0) throw new Error(`tmux could not be asked where agents work. ${stderr}`.trim());
  return [...own, ...stdout.split("\n").filter(Boolean)];
}

const realPathOrItself = (path: string) => realpath(path).catch(() => path);

import { errorMessage } from "../../lib/log.js";
import { agentShellWords, prepareAgentEnd } from "./agent-shell.js";
import { agentEndPath } from "./buffer-file.js";
import { removeDeadSocket } from "./dead-sockets.js";
import { endProcesses, processTree } from "./process-tree.js";
import type { ResolvedStart } from "./spawn-form.js";
import type { TmuxLocation } from "./terminal-entry.js";
import { createTmuxSession, killTmuxServer, runTmux, tmuxProcessIds, tmuxSocket } from "./tmux.js";

/** Starts a terminal's program in its own tmux server. */
export async function startInTmux(
  terminalId: string,
  start: ResolvedStart,
  cwd: string,
  setup: readonly (readonly string[])[] = [],
): Promise<TmuxLocation> {
  const socket = tmuxSocket(terminalId);
  const endPath = agentEndPath(terminalId);
  const [shell, words] = agentShellWords(endPath, start.command, start.args);
  const create = async () => {
    await prepareAgentEnd(endPath);
    return createTmuxSession(socket, cwd, shell, words, start.env);
  };
  const agentPid = await create().catch(async (error: unknown) => {
    // If an earlier agent that this process didn't know about is still running, end it and try again.
    if (!errorMessage(error).includes("duplicate session")) throw error;
    await endTmuxTerminal(socket);
    return create();
  });
  await applySetup(socket, setup);
  return { socket, agentPid };
}

/**
 * Runs all commands in one call. tmux stops at a command that it refuses, so in that case each command gets its own
 * call.
 */
async function applySetup(socket: string, setup: readonly (readonly string[])[]): Promise<void> {
  if (setup.length === 0) return;
  const words = setup.flatMap((command, at) => (at === 0 ? command : [";", ...command]));
  if ((await runTmux(socket, words)).code === 0) return;
  for (const command of setup) await runTmux(socket, command);
}

/** Ends a tmux server and everything that runs in it, even processes that ignore the loss of their terminal. */
export async function endTmuxTerminal(socket: string): Promise<void> {
  const roots = await tmuxProcessIds(socket);
  if (roots.length > 0) {
    const processes = await processTree(roots);
    await killTmuxServer(socket);
    await endProcesses(processes);
  }
  await removeDeadSocket(socket);
}

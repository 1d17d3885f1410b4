import { errorMessage } from "../server/lib/log.js";
import { wait } from "../server/lib/wait.js";
import { desktopLog } from "./log.js";
import type { Shell } from "./shell.js";
import { EMBEDDED_SHUTDOWN_CAP_MS } from "./start/choose-server-mode.js";

/**
 * Ends the application because the user or a signal wants it. Closes the windows first, while the server still receives
 * their last requests. A user with unsaved text is asked and may stay, but not after a signal.
 */
export async function quit(shell: Shell, { isUnasked = false } = {}): Promise<void> {
  if (shell.isQuitting) return;
  if (!(await shell.platform.closeWindows({ isUnasked }))) return;
  await endProgram(shell);
}

/** Ends the program after its last window has closed. If the server runs in another process, it continues. */
async function endProgram(shell: Shell): Promise<void> {
  if (shell.serverMode !== "join") return gracefulExit(shell, 0);
  if (shell.isQuitting) return;
  shell.isQuitting = true;
  await shell.lock.release();
  shell.platform.exit(0);
}

/**
 * Ends the process, including its own server. Closes the windows first, while the server still receives their last
 * requests. Releases the instance lock before the server's slow shutdown, so that the user can already start the
 * application again.
 */
export async function gracefulExit(
  shell: Shell,
  code: number,
  capMs = EMBEDDED_SHUTDOWN_CAP_MS,
): Promise<void> {
  if (shell.isQuitting) return;
  shell.isQuitting = true;
  await shell.platform.closeWindows({ isUnasked: true });
  await shell.lock.release();
  await shutdownEmbeddedServer(shell, capMs);
  shell.platform.exit(code);
}

/** Ends this process's own server. Agents in tmux continue. Resolves after `capMs` at the latest. */
export async function shutdownEmbeddedServer({ embeddedServer }: Shell, capMs: number): Promise<void> {
  const ending = async () => {
    const server = await embeddedServer?.catch(() => null);
    if (!server) return;
    desktopLog("shutting down embedded server");
    await server.shutdown();
  };
  const failed = (error: unknown) => desktopLog(`the server's shut-down failed: ${errorMessage(error)}`);
  await Promise.race([ending().catch(failed), wait(capMs, { unref: true })]);
}

/** Returns how many agents, shells and sessions have a terminal in this process. */
export async function runningSessionCount({ embeddedServer }: Shell): Promise<number> {
  const server = await embeddedServer?.catch(() => null);
  return server?.ctx.terminalManager.listLivePids().length ?? 0;
}

/**
 * Closes the windows and ends the server, but not the process. Returns false if the user has unsaved text and stays, or
 * if the application is already ending.
 */
export async function shutdownForUpdate(shell: Shell): Promise<boolean> {
  if (shell.isQuitting) return false;
  // Otherwise closing the last window would end the program without starting the new version.
  shell.isRestarting = true;
  if (!(await shell.platform.closeWindows())) {
    shell.isRestarting = false;
    return false;
  }
  shell.isQuitting = true;
  await shell.lock.release();
  await shutdownEmbeddedServer(shell, EMBEDDED_SHUTDOWN_CAP_MS);
  return true;
}

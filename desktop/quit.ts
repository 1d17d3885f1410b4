import { errorMessage } from "../server/lib/log.js";
import { wait } from "../server/lib/wait.js";
import { desktopLog } from "./log.js";
import type { Shell } from "./shell.js";
import { EMBEDDED_SHUTDOWN_CAP_MS } from "./start/choose-server-mode.js";

/**
 * Somebody wants the application to end. Its windows close first, while the server still takes what they send last. Who
 * has unsaved text is asked, and may stay; after a signal nobody is.
 */
export async function quit(shell: Shell, { isUnasked = false } = {}): Promise<void> {
  if (shell.isQuitting) return;
  if (!(await shell.platform.closeWindows({ isUnasked }))) return;
  await endProgram(shell);
}

/** With no window left. A joined server goes on without us. */
async function endProgram(shell: Shell): Promise<void> {
  if (shell.serverMode !== "join") return gracefulExit(shell, 0);
  if (shell.isQuitting) return;
  shell.isQuitting = true;
  await shell.lock.release();
  shell.platform.exit(0);
}

/** Ends the process, its own server included. The order matters: windows, then the instance lock, then the server. */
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

/** Agents in tmux go on. Resolves at the latest after the time. */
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

/** How many agents, shells and sessions have a terminal in this process. */
export async function runningSessionCount({ embeddedServer }: Shell): Promise<number> {
  const server = await embeddedServer?.catch(() => null);
  return server?.ctx.terminalManager.listLivePids().length ?? 0;
}

/** False when the user was asked about unsaved text and stays: then nothing has happened. */
export async function shutdownForUpdate(shell: Shell): Promise<boolean> {
  if (shell.isQuitting) return false;
  // The last closed window would end the program without starting the next one.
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

import type { AppConfig } from "../../common/records/config.js";
import { claimCredentialsAtStart } from "../cloud/identity/claim-at-start.js";
import { hasOpenTimer } from "../focus/manager/after-restart.js";
import { withLivingAgent } from "../focus/manager/reattach.js";
import { errorMessage, logWarning } from "../lib/log.js";
import { type BootedServer, bootServer } from "./boot-server.js";
import { openViewer } from "./open-viewer.js";
import { ServerOwnershipError } from "./ownership.js";
import { installSignalHandlers } from "./shutdown-signals.js";
import { leaveNpmEnvironment } from "./user-environment.js";

/** Starts the server. Runs when the program is called without a command. */
export async function startServerCommand(config: AppConfig, { open }: { open: boolean }): Promise<void> {
  leaveNpmEnvironment();
  const booting = bootServer({ config });
  // Install the signal handlers before the start is complete, so that a start that is interrupted leaves nothing behind
  // either.
  installSignalHandlers(async () => (await booting).shutdown());
  let server: BootedServer;
  try {
    server = await booting;
  } catch (error) {
    endWith(explain(error));
    return;
  }
  await purgeFocusSessions(server).catch((error: unknown) => {
    logWarning("focus", `blank sessions could not be removed: ${errorMessage(error)}`);
  });
  process.stdout.write(`plenara running at ${server.url}\n`);
  void claimCredentialsAtStart(config);
  if (open) void openViewer(server.url);
}

function explain(error: unknown): string {
  if (!(error instanceof ServerOwnershipError)) return errorMessage(error);
  const { pid, port, message } = error;
  if (pid === null) return message;
  return `plenara is already running (pid ${pid}, port ${port}) — open http://127.0.0.1:${port} or stop it first`;
}

/** Ends the process after the user got the reason, even if something is still running in it. */
function endWith(reason: string): void {
  process.stderr.write(`${reason}\n`, () => process.exit(1));
}

/**
 * Deletes blank Focus sessions, unless their agent is running. Keeps those that windows have created since this start.
 */
async function purgeFocusSessions({ ctx }: BootedServer): Promise<void> {
  const [store, manager] = await Promise.all([ctx.getFocusStore(), ctx.getFocusManager()]);
  const unsaved = (await store.list()).filter(({ saved }) => !saved);
  // Also keep sessions with an open timer, because they were interrupted. They should have been saved by now, but that
  // may have failed.
  const running = unsaved.filter((session) => manager.isRunning(session) || hasOpenTimer(session));
  // Also keep sessions whose agent is running but could not be attached.
  const living = await withLivingAgent(unsaved);
  const keep = new Set([...running, ...living].map(({ id }) => id));
  await store.purgeBlank(keep, new Date(performance.timeOrigin).toISOString());
}

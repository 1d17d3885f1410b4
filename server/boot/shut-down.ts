import { projectRuns } from "../agents/dev-server/dev-server-runs.js";
import { stopAllSessionIdWatchers } from "../agents/session/session-id-watcher.js";
import type { ServerContext } from "../api/context.js";
import { stopAllBrainSyncHeartbeats } from "../cloud/brain/heartbeat.js";
import { stopRuns } from "../cloud/brain-load/runs.js";
import type { HttpServer } from "../http/http-server.js";
import { errorMessage, logWarning } from "../lib/log.js";
import { finishPendingWork, stopBoundRuns } from "../lib/process/until-server-stops.js";
import { wait } from "../lib/wait.js";
import { checkpointRunningSessions } from "./checkpoint.js";

/** How long recording the state for the next start may take. */
export const CHECKPOINT_CAP_MS = 3_000;
/** How long to wait until the tickets and hours of the last moved cards are updated. */
const FOLLOW_UP_LIMIT_MS = 2_500;
/** How long programs get to end after they have lost their terminal. */
export const KILL_GRACE_MS = 4_000;
/** How long a new server waits for the old one, which is still closing if the user quits and starts again at once. */
export const OLD_SERVER_LIMIT_MS = CHECKPOINT_CAP_MS + KILL_GRACE_MS + 5_000;

export interface ShutDownTimings {
  checkpointCapMs?: number;
  killGraceMs?: number;
}

interface Running {
  ctx: ServerContext;
  http: Pick<HttpServer, "beginClosing">;
  close(): Promise<void>;
}

/**
 * Stops the server. Agents in tmux keep running, and the next server finds them. Everything else that this server
 * started ends with it.
 */
export async function shutDown(
  { ctx, http, close }: Running,
  { checkpointCapMs = CHECKPOINT_CAP_MS, killGraceMs = KILL_GRACE_MS }: ShutDownTimings = {},
): Promise<void> {
  // Do this first. Otherwise the regular checks of sessions would think that the agents are dead as soon as their
  // terminals are detached.
  http.beginClosing();
  ctx.isClosing = true;
  stopBoundRuns();
  const notes = Promise.all([
    attempt("brain load stop", stopRuns),
    finishPendingWork(),
    attempt("checkpoint", () => checkpointRunningSessions(ctx)),
    attempt("ticket sync", () => ctx.ticketSync.idle(FOLLOW_UP_LIMIT_MS)),
    attempt("time log", () => ctx.timeAutoLog.idle(FOLLOW_UP_LIMIT_MS)),
    // Close Focus before the terminals are detached, because an agent without a terminal would seem to have finished
    // its turn.
    attempt("focus stop", async () => (await ctx.getFocusWorkspace()).close()),
  ]);
  await Promise.race([notes, wait(checkpointCapMs, { unref: true })]);
  // Call this again, because agents that were about to start at the first call are running by now.
  stopBoundRuns();
  await Promise.all([
    Promise.race([finishPendingWork(), wait(checkpointCapMs, { unref: true })]),
    attempt("project runner stop", () => projectRuns.stopAll()),
    attempt("terminal detach", () => detachTerminals(ctx, killGraceMs)),
  ]);
  await close();
}

async function detachTerminals({ terminalManager }: ServerContext, killGraceMs: number): Promise<void> {
  const hadTerminals = terminalManager.list().length > 0;
  stopAllSessionIdWatchers();
  stopAllBrainSyncHeartbeats();
  await terminalManager.detachAll();
  if (hadTerminals) await wait(killGraceMs);
}

async function attempt(step: string, task: () => Promise<unknown>): Promise<void> {
  try {
    await task();
  } catch (error) {
    logWarning("shutdown", `${step} failed: ${errorMessage(error)}`);
  }
}

import { projectRuns } from "../agents/dev-server/dev-server-runs.js";
import { stopAllSessionIdWatchers } from "../agents/session/session-id-watcher.js";
import type { ServerContext } from "../api/context.js";
import { stopAllBrainSyncHeartbeats } from "../cloud/brain/heartbeat.js";
import { stopRuns } from "../cloud/brain-load/runs.js";
import type { HttpServer } from "../http/http-server.js";
import { errorMessage, logWarning } from "../lib/log.js";
import { looseEnds, stopBoundRuns } from "../lib/process/until-server-stops.js";
import { wait } from "../lib/wait.js";
import { checkpointRunningSessions } from "./checkpoint.js";

/** How long the notes for the next start may take. */
export const CHECKPOINT_CAP_MS = 3_000;
/** How long other services have for what follows the last moves of cards. */
const FOLLOW_UP_LIMIT_MS = 2_500;
/** How long programs get to end after they have lost their terminal. */
export const KILL_GRACE_MS = 4_000;
/** Somebody who quits and starts again finds the server of before, which is still on its way out. */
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

/** Agents in tmux go on without the server; the next one finds them. All else that it started ends with it. */
export async function shutDown(
  { ctx, http, close }: Running,
  { checkpointCapMs = CHECKPOINT_CAP_MS, killGraceMs = KILL_GRACE_MS }: ShutDownTimings = {},
): Promise<void> {
  // First of all: the upkeep would take an agent without a terminal for a dead one.
  http.beginClosing();
  ctx.isClosing = true;
  stopBoundRuns();
  const notes = Promise.all([
    attempt("brain load stop", stopRuns),
    looseEnds(),
    attempt("checkpoint", () => checkpointRunningSessions(ctx)),
    attempt("ticket sync", () => ctx.ticketSync.idle(FOLLOW_UP_LIMIT_MS)),
    attempt("time log", () => ctx.timeAutoLog.idle(FOLLOW_UP_LIMIT_MS)),
    // An agent whose terminal is detached would look as if it had ended its turn.
    attempt("focus stop", async () => (await ctx.getFocusWorkspace()).close()),
  ]);
  await Promise.race([notes, wait(checkpointCapMs, { unref: true })]);
  // What was about to start an agent a moment ago has done so by now.
  stopBoundRuns();
  await Promise.all([
    Promise.race([looseEnds(), wait(checkpointCapMs, { unref: true })]),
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

import { stat } from "node:fs/promises";
import type { BrainLoadProfile, BrainLoadTrigger, BrainRun } from "../../../common/records/brain-load.js";
import { AgentUnavailableError } from "../../agents/agent/structured-call.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { isPermanentRefusal } from "../../store/cloud/cloud-error.js";
import { getBrainLoadPath } from "../../store/paths.js";
import { backfillPastRuns } from "./backfill.js";
import { type BrainLoadClient, RunLockedError } from "./brain-load-client.js";
import { brainLoadClientOf, brainLoadDeps, type LoadContext } from "./deps.js";
import { isSavedFor, runBrainLoad, SetupChangedError } from "./run.js";
import { isShuttingDown } from "./runs.js";
import { listSetups, readSetup } from "./state.js";
import { sendUnfinishedFinishes } from "./unfinished.js";

export const CHECK_INTERVAL_MS = 15 * 60_000;
const DAILY_HOUR = 6;
const WEEK_MS = 7 * 24 * 3_600_000;
const TAG = "brain-load";

/**
 * The setups that the team cloud refused, by client. They aren't tried again until the user saves them again or signs
 * out, or the app restarts.
 */
const refusedSetups = new Map<string, string>();

export const forgetRefusedSetups = (): void => refusedSetups.clear();

type Tick = (ctx: LoadContext, trigger: BrainLoadTrigger, now: Date) => Promise<void>;

/** Checks regularly whether runs are due, and starts them. Returns a function that stops the checks. */
export function startScheduler(ctx: LoadContext, tick: Tick = checkDue): () => void {
  let isBusy = false;
  const check = async (trigger: BrainLoadTrigger) => {
    if (isBusy) return;
    isBusy = true;
    try {
      await tick(ctx, trigger, new Date());
    } catch (error) {
      logWarning(TAG, `check failed: ${errorMessage(error)}`);
    } finally {
      isBusy = false;
    }
  };
  void check("catch-up");
  const timer = setInterval(() => void check("schedule"), CHECK_INTERVAL_MS);
  timer.unref();
  return () => clearInterval(timer);
}

/**
 * Runs the due setups one after another. First sends the team cloud the reports about earlier runs that it hasn't
 * received.
 */
export async function checkDue(ctx: LoadContext, trigger: BrainLoadTrigger, now: Date): Promise<void> {
  const client = brainLoadClientOf(ctx.config);
  const setups = client ? await listSetups() : [];
  if (!client || setups.length === 0 || (await client.listBrains()) === null) return;
  for (const { clientSlug } of setups) {
    if (isShuttingDown()) return;
    await checkSetup(clientSlug, client, ctx, trigger, now).catch((error: unknown) => {
      logWarning(TAG, `${clientSlug} skipped: ${errorMessage(error)}`);
    });
  }
}

async function checkSetup(
  clientSlug: string,
  client: BrainLoadClient,
  ctx: LoadContext,
  trigger: BrainLoadTrigger,
  now: Date,
): Promise<void> {
  await sendUnfinishedFinishes(client, clientSlug, client.address);
  await backfillPastRuns(client, clientSlug).catch((error: unknown) => {
    logWarning(TAG, `${clientSlug}: past runs for the brain log: ${errorMessage(error)}`);
  });
  // Read the setup only now, because the clients before this one may have taken hours.
  const setup = await readSetup(clientSlug);
  if (!setup || setup.schedule === "manual" || !isSavedFor(setup, client.address)) return;
  const fingerprint = await fingerprintOf(setup);
  if (refusedSetups.get(clientSlug) === fingerprint) return;
  refusedSetups.delete(clientSlug);
  try {
    if (!isDue(setup, lastStart(await client.listRuns(clientSlug), setup), now)) return;
    await runBrainLoad(setup, trigger, brainLoadDeps(ctx, client));
  } catch (error) {
    const message = errorMessage(error);
    if (isRefusedSetup(error)) {
      refusedSetups.set(clientSlug, fingerprint);
      logWarning(
        TAG,
        `${clientSlug} has a setup the brain refuses (${message}). ` +
          "It will not run again until its setup is saved again or the app restarts.",
      );
      return;
    }
    const isKnown = [RunLockedError, AgentUnavailableError, SetupChangedError].some(
      (kind) => error instanceof kind,
    );
    logWarning(TAG, `${clientSlug} skipped: ${isKnown ? message : `unreachable or failed: ${message}`}`);
  }
}

function isRefusedSetup(error: unknown): boolean {
  return isPermanentRefusal(error) && ![404, 409].includes(error.status);
}

async function fingerprintOf(setup: BrainLoadProfile): Promise<string> {
  const { mtimeMs } = await stat(getBrainLoadPath(setup.clientSlug, "config.json"));
  return `${mtimeMs}:${JSON.stringify(setup)}`;
}

/** Checks whether a scheduled run should start now, in the user's time zone. */
export function isDue(
  { schedule }: Pick<BrainLoadProfile, "schedule">,
  lastStartMs: number | null,
  now: Date,
): boolean {
  if (schedule === "manual") return false;
  if (schedule === "weekly") return lastStartMs === null || now.getTime() - lastStartMs >= WEEK_MS;
  if (now.getHours() < DAILY_HOUR) return false;
  return lastStartMs === null || new Date(lastStartMs).toDateString() !== now.toDateString();
}

/**
 * Returns when the user last started a run of this setup, on any machine. Null if there is none. Undone runs don't
 * count.
 */
export function lastStart(
  runs: readonly BrainRun[],
  { saveTo }: Pick<BrainLoadProfile, "saveTo">,
): number | null {
  const starts = runs
    .filter(({ mine, groupId, status }) => mine && (groupId ?? null) === saveTo && status !== "undone")
    .map(({ startedAt }) => new Date(startedAt).getTime());
  return starts.length > 0 ? Math.max(...starts) : null;
}

import { setTimeout as sleep } from "node:timers/promises";
import type { DeployRun, DeployStep } from "../../../common/deploy/records.js";
import { mergedStepData } from "../../../common/deploy/step-rules.js";
import { isObject } from "../../../common/json.js";
import { errorMessage } from "../../lib/log.js";
import { untilServerStops } from "../../lib/process/until-server-stops.js";
import { type CloudError, isRefusal, mayHaveHappened } from "../../store/cloud/cloud-error.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import type { CloudRuns } from "./cloud-runs.js";
import type { MachineStep, MachineStepRunner, StepResult } from "./machine-step.js";
import { openScratchDir, scratchDirFor } from "./scratch.js";
import { workHere } from "./work-here.js";

export interface AdvancedRun {
  run: DeployRun;
  /** Why no step was completed, for example because a colleague's machine is running it. Null if one was. */
  message: string | null;
}

export interface StepTimes {
  heartbeatMs: number;
  /** If the cloud doesn't answer, the result of a step is sent again for `patienceMs`, every `againMs`. */
  patienceMs: number;
  againMs: number;
}

export const STEP_TIMES: StepTimes = { heartbeatMs: 120_000, patienceMs: 300_000, againMs: 5_000 };

export interface StepWork extends Pick<MachineStep, "site" | "brain" | "config"> {
  cloud: CloudRuns;
  runner: MachineStepRunner;
  scratchRoot?: string;
  times?: StepTimes;
}

export const BUSY_HERE = "A step of this run is already running on this machine.";

/** Claims a step, runs it on this machine and reports its result. */
export async function runLocalStep(run: DeployRun, step: DeployStep, work: StepWork): Promise<AdvancedRun> {
  const scratchDir = scratchDirFor(run.id, work.scratchRoot);
  const done = await workHere(run.id, (ended) =>
    untilServerStops(ended, async (stop) => {
      const { cloud } = work;
      const claimed = await claimOrHolder(cloud, run.id, () => claimStep(cloud, run.id, step.idx));
      if (claimed.message !== null) return claimed;
      return carryOut(claimed.run, step, { ...work, scratchDir, stop });
    }),
  );
  return done?.value ?? { run, message: BUSY_HERE };
}

/**
 * Claims a step. If the response is lost, checks whether the claim succeeded, because this machine would otherwise wait
 * for its own claim to expire.
 */
export async function claimStep(cloud: CloudRuns, runId: string, idx: number): Promise<DeployRun> {
  try {
    return await cloud.step(runId, idx, "claim");
  } catch (error) {
    const run = mayHaveHappened(error) ? await cloud.read(runId).catch(() => null) : null;
    if (run?.steps.find((step) => step.idx === idx)?.heldByMe) return run;
    throw error;
  }
}

/** Sends a request for a step. If a colleague has the step, the message says who. */
export async function claimOrHolder(
  cloud: CloudRuns,
  runId: string,
  call: () => Promise<DeployRun>,
): Promise<AdvancedRun> {
  try {
    return { run: await call(), message: null };
  } catch (error) {
    if (!isTaken(error)) throw error;
    return { run: await cloud.read(runId), message: holderText(error) };
  }
}

const isTaken = (error: unknown): error is CloudError => isRefusal(error, 409);

function holderText({ body, message }: CloudError): string {
  const { holder } = isObject(body) ? body : {};
  return typeof holder === "string" ? `Running on ${holder}'s machine.` : message;
}

interface ClaimedWork extends StepWork {
  scratchDir: string;
  stop: AbortSignal;
}

async function carryOut(run: DeployRun, step: DeployStep, work: ClaimedWork): Promise<AdvancedRun> {
  const { cloud, times = STEP_TIMES } = work;
  const lost = new AbortController();
  const signal = AbortSignal.any([work.stop, lost.signal]);
  const beat = () =>
    cloud.step(run.id, step.idx, "heartbeat").catch((error: unknown) => {
      // Stop, because a colleague has taken over the step or the run has ended.
      if (isTaken(error)) lost.abort(error);
    });
  const heartbeat = setInterval(() => void beat(), times.heartbeatMs);
  try {
    const { result, refusal } = await resultOf(run, work, signal);
    const advanced = signal.aborted
      ? await readOutcome(run.id, step.idx, null, signal.reason, cloud)
      : await finish(run.id, step.idx, result, signal, work);
    if (refusal) throw refusal;
    return advanced;
  } finally {
    clearInterval(heartbeat);
  }
}

/**
 * Runs the step; an error makes it fail. If the user has to allow a folder first, that error is also returned, so that
 * the page asks about it.
 */
async function resultOf(
  run: DeployRun,
  { site, brain, config, scratchDir, scratchRoot, runner }: ClaimedWork,
  signal: AbortSignal,
): Promise<{ result: StepResult; refusal?: FolderNotTrustedError }> {
  try {
    await openScratchDir(scratchDir, scratchRoot);
    const data = mergedStepData(run);
    return { result: await runner({ run, site, data, brain, config, scratchDir, signal }) };
  } catch (error) {
    const result = { ok: false, output: errorMessage(error) };
    return error instanceof FolderNotTrustedError ? { result, refusal: error } : { result };
  }
}

/**
 * Reports a step's result. Tries again if the cloud doesn't answer, because minutes of work could otherwise be lost.
 */
async function finish(
  runId: string,
  idx: number,
  { ok, output, data }: StepResult,
  signal: AbortSignal,
  { cloud, times = STEP_TIMES }: ClaimedWork,
): Promise<AdvancedRun> {
  const status = ok ? "passed" : "failed";
  const end = Date.now() + times.patienceMs;
  for (;;) {
    try {
      const run = await cloud.step(runId, idx, "finish", { status, output, ...(data && { data }) });
      return { run, message: null };
    } catch (error) {
      if (signal.aborted || isFinalRefusal(error)) return readOutcome(runId, idx, status, error, cloud);
      if (Date.now() >= end) throw error;
      await sleep(times.againMs, undefined, { signal }).catch(() => undefined);
    }
  }
}

/**
 * Whether the cloud refused the request for good. Other errors may come from the network or a proxy, so the request can
 * be repeated.
 */
function isFinalRefusal(error: unknown): boolean {
  return isRefusal(error) && error.status < 500 && ![408, 429].includes(error.status);
}

/**
 * Reads the run after a failed request, because an earlier attempt may have succeeded and only its response was lost.
 * Throws `reason` if the run doesn't explain the failure.
 */
async function readOutcome(
  runId: string,
  idx: number,
  wanted: DeployStep["status"] | null,
  reason: unknown,
  cloud: CloudRuns,
): Promise<AdvancedRun> {
  const run = await cloud.read(runId);
  if (wanted !== null && run.steps.find((step) => step.idx === idx)?.status === wanted)
    return { run, message: null };
  if (run.status !== "active") return { run, message: endedText(run) };
  if (isTaken(reason)) return { run, message: holderText(reason) };
  throw reason;
}

export const endedText = ({ status }: DeployRun) => `The run is ${status}.`;

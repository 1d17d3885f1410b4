/*
 * Moves a deploy run on by one step. It reads the run from the cloud, chooses a step, and then
 * either has the cloud run it, runs it on this machine, or leaves it to a person. Choosing can
 * take several rounds, because a step may first need fresh answers from the access checks. The
 * result pairs the run with a message, which says why nothing was run or is null. Each call reads
 * the run again, so nothing is carried over between calls in this module.
 */
import type { DeployCheck, DeployCheckKey, DeployRun, DeployStep } from "../../../common/deploy/records.js";
import { nothingToConfirm } from "../../../common/deploy/step-rules.js";
import { ownValue } from "../../../common/json.js";
import type { AppConfig } from "../../../common/records/config.js";
import { type AccessOperations, deployCheckDeps } from "./access/operations.js";
import { deployPreflight } from "./access/preflight.js";
import { type BrainOf, ownBrain } from "./brain-api.js";
import { chooseStep } from "./choose-step.js";
import { CloudRuns } from "./cloud-runs.js";
import type { MachineStepRunner, RunSite } from "./machine-step.js";
import {
  type AdvancedRun,
  BUSY_HERE,
  claimOrHolder,
  claimStep,
  endedText,
  runLocalStep,
  type StepTimes,
} from "./run-step.js";
import { removeScratchDir } from "./scratch.js";
import { manualStepChecks, stepRunners } from "./step-runners.js";
import { endWorkHere, isWorkingHere } from "./work-here.js";

export type { AdvancedRun } from "./run-step.js";

type Runners = Readonly<Record<string, MachineStepRunner>>;

/**
 * What a call needs besides the run's id. Config and site are required; without `brain` or
 * `access`, the machine's own cloud and checks are used.
 */
export interface AdvanceContext {
  config: AppConfig;
  site: RunSite;
  brain?: BrainOf;
  /** Runners that replace the program's own, by step key. */
  steps?: Runners;
  manualChecks?: Runners;
  access?: AccessOperations;
  scratchRoot?: string;
  times?: StepTimes;
}

/**
 * Runs the next step of a run, or the one at `idx`, if it can run now. Removes the run's files once the run has ended.
 */
export async function advanceRun(runId: string, context: AdvanceContext, idx?: number): Promise<AdvancedRun> {
  const advanced = await runNextStep(runId, context, idx);
  // Also true for a run that had ended before this call, so calling again cleans up what is left.
  // The files go only after `endWorkHere` has settled.
  if (advanced.run.status !== "active") {
    await endWorkHere(runId);
    await removeScratchDir(runId, context.scratchRoot);
  }
  return advanced;
}

async function runNextStep(runId: string, context: AdvanceContext, idx?: number): Promise<AdvancedRun> {
  const { config, brain = ownBrain } = context;
  const cloud = new CloudRuns(config, brain);
  const run = await cloud.read(runId);
  if (run.status !== "active") return { run, message: endedText(run) };
  // An early exit, not a lock: more requests are awaited before the step starts, so two
  // simultaneous calls can both get past this line.
  if (isWorkingHere(runId)) return { run, message: BUSY_HERE };

  // The registry entry chosen at the start of the run counts only if the site has no linked
  // install. Access checks and runners both get the completed site.
  const site = { ...context.site, wpSiteId: context.site.wpSiteId ?? run.options.registryEntryId };
  const choice = await findStepToRun(run, idx, { ...context, site, brain });
  if (typeof choice === "string") return { run, message: choice };
  const { title, kind, key } = choice;
  const work = { ...context, site, brain, cloud };
  if (kind === "brain") return claimOrHolder(cloud, runId, () => cloud.step(runId, choice.idx, "run"));
  if (kind !== "manual") {
    // The context's runners are spread last, so they win over the program's own for the same key.
    const runner = ownValue({ ...stepRunners, ...context.steps }, key);
    if (!runner) return { run, message: `${title} has no runner on this machine.` };
    return runLocalStep(run, choice, { ...work, runner });
  }

  const nothing = nothingToConfirm(choice, run);
  if (nothing) return passByItself(cloud, run, choice, nothing);
  // A check runs only if the caller asked for this step by index. Otherwise the run would be
  // checked whenever it is advanced, instead of waiting for the person.
  const check =
    idx === undefined ? undefined : ownValue({ ...manualStepChecks, ...context.manualChecks }, key);
  if (!check) return { run, message: `${title} waits for a person.` };
  return runLocalStep(run, choice, { ...work, runner: check });
}

async function passByItself(
  cloud: CloudRuns,
  run: DeployRun,
  { idx }: DeployStep,
  outcome: object,
): Promise<AdvancedRun> {
  // Claims the step before finishing it. If somebody else holds it, the message names the reason
  // and the step is left alone.
  const claimed = await claimOrHolder(cloud, run.id, () => claimStep(cloud, run.id, idx));
  if (claimed.message !== null) return claimed;
  return { run: await cloud.step(run.id, idx, "finish", { status: "passed", ...outcome }), message: null };
}

/** Returns the step to run, or the reason why none can run. */
async function findStepToRun(
  run: DeployRun,
  idx: number | undefined,
  { config, brain, site, access = deployCheckDeps(config, brain) }: AdvanceContext,
): Promise<DeployStep | string> {
  // Outlives the rounds of the loop. Each round adds an entry for every key that was asked for, so
  // `chooseStep` can decide with them in the next round instead of asking again.
  const checks = new Map<DeployCheckKey, DeployCheck>();
  for (;;) {
    const choice = chooseStep(run, { idx, now: Date.now(), checks });
    if (choice.kind === "step") return choice.step;
    if (choice.kind === "none") return choice.message;
    const { environment, domain, targetId } = run;
    // Asks afresh, because a failure kept from a few minutes ago would go on blocking the step
    // after access has been granted.
    const input = { site, environment, domain, targetId, keys: choice.keys, fresh: true };
    const answers = new Map((await deployPreflight(input, access)).map((check) => [check.key, check]));
    // A check that doesn't apply to this run counts as passed.
    for (const key of choice.keys)
      checks.set(key, answers.get(key) ?? { key, label: key, status: "passed", detail: "", grantedBy: null });
  }
}

import type { DeployRun, DeployStep } from "./records.js";

/**
 * Decides how a run continues. Server and page share these rules, so that the page offers nothing that the server would
 * refuse.
 */

export function isStepDone({ status }: Pick<DeployStep, "status">): boolean {
  return status === "passed" || status === "skipped";
}

/**
 * Returns the steps that must be done before this one, but aren't yet. Null stands for a step that is missing in the
 * run, which can never be done.
 */
export function openStepsBefore(
  step: Pick<DeployStep, "after">,
  steps: readonly DeployStep[],
): (DeployStep | null)[] {
  return step.after
    .map((key) => steps.find((other) => other.key === key) ?? null)
    .filter((other) => other === null || !isStepDone(other));
}

/** Whether a machine is working on the step, as far as the team cloud knows. */
export function isLeaseLive(step: Pick<DeployStep, "status" | "leaseUntil">, now: number): boolean {
  return step.status === "running" && step.leaseUntil !== null && Date.parse(step.leaseUntil) > now;
}

/**
 * Explains why a step can't start yet. Null if it can. Quiet reasons needn't be shown, because the earlier steps show
 * their own state.
 */
export function waitReason(
  step: DeployStep,
  steps: readonly DeployStep[],
  now: number,
): { text: string; isQuiet: boolean } | null {
  const before = openStepsBefore(step, steps);
  const failed = before.find((other) => other?.status === "failed");
  if (failed) return { text: `${step.title} waits for ${failed.title}, which failed.`, isQuiet: false };
  if (before.length > 0) {
    const titles = before.map((other) => other?.title ?? "a missing step").join(", ");
    return { text: `${step.title} waits for ${titles}.`, isQuiet: true };
  }
  if (!isLeaseLive(step, now)) return null;
  const machine = step.actorName ? `${step.actorName}'s machine` : "another machine";
  return { text: `Running on ${machine}.`, isQuiet: false };
}

/**
 * Returns the step that "Run next" continues with, or an explanation if there is none. `refused` is a step that
 * couldn't start because access is missing. It is only tried again if no other step is ready.
 */
export function nextStep(
  { steps }: Pick<DeployRun, "steps">,
  now: number,
  refused: number | null = null,
): DeployStep | string {
  const open = steps.filter((step) => !isStepDone(step));
  const ready = open.filter((step) => waitReason(step, steps, now) === null);
  const next = ready.find(({ idx }) => idx !== refused) ?? ready[0];
  if (next) return next;
  const reasons = open.flatMap((step) => waitReason(step, steps, now) ?? []);
  const shown = reasons.filter(({ isQuiet }) => !isQuiet).map(({ text }) => text);
  return shown.join("\n") || "Every step is done.";
}

/** Whether the run can't continue until a person has done this step. */
export function waitsForPerson(step: DeployStep, run: Pick<DeployRun, "steps" | "domain">): boolean {
  return step.kind === "manual" && nothingToConfirm(step, run) === null;
}

/** Merges what the steps recorded. Later steps override earlier ones. */
export function mergedStepData({ steps }: Pick<DeployRun, "steps">): Record<string, unknown> {
  return Object.assign({}, ...steps.map(({ data }) => data));
}

export interface NothingToConfirm {
  output: string;
  data?: Record<string, unknown>;
}

/** Returns the output for a manual step that is done without a person. Null if a person has to do it. */
export function nothingToConfirm(
  step: Pick<DeployStep, "key" | "kind">,
  run: Pick<DeployRun, "steps" | "domain">,
): NothingToConfirm | null {
  if (step.kind !== "manual") return null;
  const { forms, firstLaunch, sent, byHand } = mergedStepData(run);
  if (step.key === "confirm-forms")
    return isEmptyList(forms) ? { output: "No forms found.", data: { forms: [] } } : null;
  if (step.key !== "confirm-inbox") return null;
  if (firstLaunch === false) return { output: `Not the first launch of ${run.domain}; no test sent.` };
  if (firstLaunch === true && isEmptyList(sent) && isEmptyList(byHand))
    return { output: "No form test was sent; nothing to confirm." };
  return null;
}

function isEmptyList(value: unknown): boolean {
  return Array.isArray(value) && value.length === 0;
}

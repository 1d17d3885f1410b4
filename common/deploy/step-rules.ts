import type { DeployRun, DeployStep } from "./records.js";

/** What decides how a run goes on. Server and page ask here, so that nothing is offered that would be refused. */

export function isStepDone({ status }: Pick<DeployStep, "status">): boolean {
  return status === "passed" || status === "skipped";
}

/** The steps that have to be done before; null stands for one that the run lacks, which is never done. */
export function openStepsBefore(
  step: Pick<DeployStep, "after">,
  steps: readonly DeployStep[],
): (DeployStep | null)[] {
  return step.after
    .map((key) => steps.find((other) => other.key === key) ?? null)
    .filter((other) => other === null || !isStepDone(other));
}

/** Whether somebody is at work on the step, as far as the team cloud knows. */
export function isLeaseLive(step: Pick<DeployStep, "status" | "leaseUntil">, now: number): boolean {
  return step.status === "running" && step.leaseUntil !== null && Date.parse(step.leaseUntil) > now;
}

/** A quiet reason goes without saying: the steps before it are told of themselves. */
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
 * What "Run next" would go on with, or why nothing can go on. Whether access is missing is only asked when a step
 * begins: one that was refused for it gives way to another, if there is any.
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
  const told = reasons.filter(({ isQuiet }) => !isQuiet).map(({ text }) => text);
  return told.join("\n") || "Every step is done.";
}

/** Whether nothing goes on before a person has done something. */
export function waitsForPerson(step: DeployStep, run: Pick<DeployRun, "steps" | "domain">): boolean {
  return step.kind === "manual" && nothingToConfirm(step, run) === null;
}

/** What the steps have recorded, later ones over earlier. */
export function mergedStepData({ steps }: Pick<DeployRun, "steps">): Record<string, unknown> {
  return Object.assign({}, ...steps.map(({ data }) => data));
}

export interface NothingToConfirm {
  output: string;
  data?: Record<string, unknown>;
}

/** Why a manual step passes by itself; null when a person has to see to it. */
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

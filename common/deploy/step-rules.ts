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

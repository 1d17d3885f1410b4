import { z } from "zod";
import {
  type DeployCheck,
  type DeployCheckKey,
  type DeployRun,
  type DeployStep,
  deployCheckSchema,
} from "../../../common/deploy/records.js";
import { isStepDone, waitReason } from "../../../common/deploy/step-rules.js";

export type Choice =
  | { kind: "step"; step: DeployStep }
  /**
   * Access was missing when the run started, and may have been granted since. Run these checks and choose again with
   * their results.
   */
  | { kind: "ask"; keys: DeployCheckKey[] }
  | { kind: "none"; message: string };

interface ChoiceInput {
  /** The step that the user asked for. Undefined for any step that can run. */
  idx?: number;
  now: number;
  /** The results of the checks that earlier calls asked for with "ask". */
  checks: ReadonlyMap<DeployCheckKey, DeployCheck>;
}

/**
 * Chooses the step to run: the first one that isn't done, doesn't wait for another step and has all access that it
 * needs. If `idx` is set, considers only that step.
 */
export function chooseStep(run: DeployRun, { idx, now, checks }: ChoiceInput): Choice {
  const isAskedFor = idx !== undefined;
  const candidates = isAskedFor ? run.steps.filter((step) => step.idx === idx) : run.steps;
  if (isAskedFor && candidates.length === 0)
    return { kind: "none", message: "That step is not in this run." };
  const missing = missingAccess(run);
  const notes: string[] = [];
  for (const step of candidates) {
    if (isStepDone(step)) {
      if (isAskedFor) notes.push(`${step.title} is already done.`);
      continue;
    }
    const wait = waitReason(step, run.steps, now);
    if (wait) {
      if (isAskedFor || !wait.isQuiet) notes.push(wait.text);
      continue;
    }
    const lacking = missing.filter(({ key }) => step.needs.includes(key));
    const unasked = lacking.filter(({ key }) => !checks.has(key));
    if (unasked.length > 0) return { kind: "ask", keys: unasked.map(({ key }) => key) };
    const block = lacking.map((check) => latestOf(check, checks)).find(({ status }) => status === "failed");
    if (!block) return { kind: "step", step };
    notes.push(["Blocked:", `${block.label}.`, block.detail, block.grantedBy].filter(Boolean).join(" "));
  }
  return { kind: "none", message: notes.join("\n") || "Every step is done." };
}

/** Returns the latest result of a check. If the new result is unknown, returns the one from the start of the run. */
function latestOf(before: DeployCheck, checks: ChoiceInput["checks"]): DeployCheck {
  const again = checks.get(before.key);
  return again && again.status !== "unknown" ? again : before;
}

function missingAccess({ steps }: DeployRun): DeployCheck[] {
  const recorded = steps.find(({ key }) => key === "preflight")?.data.access;
  const { data = [] } = z.array(deployCheckSchema).safeParse(recorded);
  return data.filter(({ status }) => status === "failed");
}

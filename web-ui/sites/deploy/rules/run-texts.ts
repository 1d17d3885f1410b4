import type {
  DeployCheck,
  DeployRun,
  DeployStep,
  DeployTarget,
  HostingStatus,
} from "../../../../common/deploy/records.js";
import { isObject } from "../../../../common/json.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { dayTimeText } from "../../../shell/dates.js";
import { firstOpenStep, isLiveHostingRun } from "./run-rules.js";

export const NO_DEPLOY_PERMISSION_TITLE = "Needs the sitesDeploy permission (Quellan → Members)";
const HOSTING_CHARGE_TEXT = "Adds $50/month to your organization's hosting when it goes live.";

export const RUN_STATUS_LABELS = {
  active: "Running",
  succeeded: "Succeeded",
  failed: "Failed",
  cancelled: "Cancelled",
};

export function hostingChargeNotice(hosting: HostingStatus | undefined): string | null {
  return !hosting || hosting.comped || hosting.siteBilled ? null : HOSTING_CHARGE_TEXT;
}

/** Returns the text for an error. If a colleague's machine is running the step, the text names the colleague. */
export function deployErrorText(error: unknown): string {
  const data = error instanceof Error && "data" in error ? error.data : null;
  const cause = isObject(data) ? data.cause : null;
  const holder = isObject(cause) ? cause.holder : null;
  return typeof holder === "string" ? `Running on ${holder}'s machine.` : errorSentence(error);
}

export interface StepState {
  label: string;
  /** Whether the step can be repeated. */
  retry: boolean;
}

export function stepStateLabel(step: DeployStep, now: number): StepState {
  const { status, kind, leaseUntil, heldByMe, actorName } = step;
  if (status === "failed") return { label: "Failed", retry: true };
  if (status !== "running")
    return { label: `${status.charAt(0).toUpperCase()}${status.slice(1)}`, retry: false };
  if (kind === "brain") return { label: "Waiting", retry: false };
  if (leaseUntil && Date.parse(leaseUntil) < now) return { label: "Interrupted", retry: true };
  if (!heldByMe && actorName) return { label: `Running on ${actorName}'s machine`, retry: false };
  return { label: "Running", retry: false };
}

/** Returns a text that changes whenever the run or one of its steps changes its state. */
export function runState({ status, steps }: DeployRun, now: number): string {
  return [status, ...steps.map((step) => stepStateLabel(step, now).label)].join("\n");
}

/** Summarizes a run in one line. */
export function runSummary(run: DeployRun): string {
  const { steps, status, startedByName } = run;
  if (status !== "active") return joined([RUN_STATUS_LABELS[status], startedByName]);
  const open = firstOpenStep(run);
  if (isLiveHostingRun(run) && (open?.key === "form-test" || open?.key === "confirm-inbox"))
    return "Live; waiting for inbox confirmation";
  const position = open ? steps.indexOf(open) + 1 : steps.length;
  const actor = steps.find((step) => step.status === "running")?.actorName;
  return joined([
    run.playbook === "restore" ? "Restoring" : "Deploying",
    `step ${position} of ${steps.length}`,
    actor || startedByName,
  ]);
}

const joined = (parts: readonly string[]) => parts.filter(Boolean).join(" · ");

export interface PermissionBadge {
  label: string;
  tone: "ok" | "warn" | "muted";
}

export function deployPermissionBadge(
  checks: readonly Pick<DeployCheck, "key" | "status">[] | undefined,
  mayDeploy: boolean,
): PermissionBadge {
  const hasFailed = (wanted: string) =>
    checks?.some(({ key, status }) => key === wanted && status === "failed");
  if (!mayDeploy) return { label: "No deploy permission", tone: "muted" };
  if (!checks) return { label: "Checking…", tone: "muted" };
  if (hasFailed("permission")) return { label: "No deploy permission", tone: "muted" };
  if (hasFailed("repo")) return { label: "Missing repo access", tone: "warn" };
  return { label: "You can deploy", tone: "ok" };
}

/** Returns when a step ended, or when it started if it hasn't ended. Null if it hasn't started. */
export function stepTime({ finishedAt, startedAt }: DeployStep): string | null {
  const time = finishedAt ?? startedAt;
  return time && localTime(time);
}

export function localTime(time: string): string {
  return dayTimeText(time) || time;
}

/**
 * Returns the names of the deploy targets. A WordPress target also shows its number of sites if it is the only one. If
 * there are several, nobody knows which of them a site is on.
 */
export function targetLabels(
  targets: readonly Pick<DeployTarget, "kind" | "label">[],
  sites: readonly { platform?: string | null }[],
): string[] {
  const isOnlyOne = targets.filter(({ kind }) => kind === "wordpress").length === 1;
  const installs = sites.filter(({ platform }) => platform === "wordpress").length;
  return targets.map(({ kind, label }) =>
    kind === "wordpress" && isOnlyOne ? `${label} (${installs})` : label,
  );
}

import type { DeployRun, DeployStep } from "../../../../common/deploy/records.js";
import {
  isLeaseLive,
  isStepDone,
  nothingToConfirm,
  openStepsBefore,
} from "../../../../common/deploy/step-rules.js";
import { isObject } from "../../../../common/json.js";

export function afterStepsDone(step: DeployStep, steps: readonly DeployStep[]): boolean {
  return openStepsBefore(step, steps).length === 0;
}

/**
 * Returns why a manual step needs no confirmation, so that the server passes it by itself. Null if a user has to
 * confirm it.
 */
export function nothingToConfirmText(step: DeployStep, steps: DeployStep[], domain: string): string | null {
  return step.status === "pending" ? (nothingToConfirm(step, { steps, domain })?.output ?? null) : null;
}

export function firstOpenStep({ steps }: Pick<DeployRun, "steps">): DeployStep | undefined {
  return steps.find((step) => !isStepDone(step));
}

/** Whether the run continues without the user, and only has to be checked regularly. */
export function needsAutoAdvance(run: DeployRun): boolean {
  const step = run.status === "active" ? firstOpenStep(run) : undefined;
  if (!step) return false;
  if (nothingToConfirmText(step, run.steps, "") !== null) return true;
  return step.kind === "brain" && step.status === "running" && step.data.retiring !== true;
}

/** Whether a failed step can't be repeated, so that only a new run helps. */
export const isFinal = ({ status, data }: DeployStep): boolean => status === "failed" && data.final === true;

/** Whether any machine is working on one of the runs right now. */
export function hasLiveLease(runs: readonly (DeployRun | undefined)[], now: number): boolean {
  return runs.some((run) => run?.steps.some((step) => isLeaseLive(step, now)));
}

const isLiveHosting = ({ playbook, environment }: DeployRun): boolean =>
  playbook === "hosting" && environment === "production";

const wentLive = (run: DeployRun): boolean => isLiveHosting(run) && run.status === "succeeded";

/** Whether there is an earlier version than the live one. */
export function canRestore(runs: readonly DeployRun[]): boolean {
  return runs.filter(wentLive).length >= 2;
}

export function hasLiveHosting(runs: readonly DeployRun[]): boolean {
  return runs.some(wentLive);
}

/** Whether a run has already put its site online but isn't finished yet. */
export function isLiveHostingRun(run: DeployRun | undefined): boolean {
  return run?.status === "active" && isLiveHosting(run) && passedGoLive(run) !== undefined;
}

function passedGoLive({ steps }: DeployRun): DeployStep | undefined {
  return steps.find(({ key, status }) => key === "go-live" && status === "passed");
}

export function liveUrlOfRun(run: DeployRun): string | null {
  const hostname = passedGoLive(run)?.data.hostname;
  return typeof hostname === "string" && hostname !== "" ? `https://${hostname}/` : null;
}

export interface DnsRecord {
  type: string;
  name: string;
  value: string;
}

/** Returns the DNS records that the user has to add at the domain's provider, grouped by host name. */
export function dnsRecordGroups(step: DeployStep, steps: readonly DeployStep[]): [string, DnsRecord[]][] {
  // Once the check has passed, there is nothing left to add.
  if (step.key !== "dns" || step.status === "passed") return [];
  const records = step.data.records ?? steps.find(({ key }) => key === "connect-domain")?.data.records;
  if (!isObject(records)) return [];
  return Object.entries(records).map(([hostname, list]) => [
    hostname,
    Array.isArray(list) ? list.filter(isObject).map(asRecord) : [],
  ]);
}

function asRecord({ type, name, value }: Record<string, unknown>): DnsRecord {
  return { type: String(type ?? ""), name: String(name ?? ""), value: String(value ?? "") };
}

/**
 * Returns the files that a page links to but that aren't published, because websites may not serve that type of file.
 */
export function leftOutFiles({ data: { leftOut } }: DeployStep): string[] {
  return Array.isArray(leftOut) ? leftOut.filter((name) => typeof name === "string") : [];
}

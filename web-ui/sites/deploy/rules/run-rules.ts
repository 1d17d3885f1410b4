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

/** Why nobody has to see to a manual step: the server passes it by itself. */
export function nothingToConfirmText(step: DeployStep, steps: DeployStep[], domain: string): string | null {
  return step.status === "pending" ? (nothingToConfirm(step, { steps, domain })?.output ?? null) : null;
}

export function firstOpenStep({ steps }: Pick<DeployRun, "steps">): DeployStep | undefined {
  return steps.find((step) => !isStepDone(step));
}

/** Whether the run only waits to be looked at again: nobody has to do anything. */
export function needsAutoAdvance(run: DeployRun): boolean {
  const step = run.status === "active" ? firstOpenStep(run) : undefined;
  if (!step) return false;
  if (nothingToConfirmText(step, run.steps, "") !== null) return true;
  return step.kind === "brain" && step.status === "running" && step.data.retiring !== true;
}

/** The run can only be begun anew. */
export const isFinal = ({ status, data }: DeployStep): boolean => status === "failed" && data.final === true;

/** Whether somebody's machine is at work on one of the runs. */
export function hasLiveLease(runs: readonly (DeployRun | undefined)[], now: number): boolean {
  return runs.some((run) => run?.steps.some((step) => isLeaseLive(step, now)));
}

const isLiveHosting = ({ playbook, environment }: DeployRun): boolean =>
  playbook === "hosting" && environment === "production";

const wentLive = (run: DeployRun): boolean => isLiveHosting(run) && run.status === "succeeded";

/** Whether there is a version before the one that is live. */
export function canRestore(runs: readonly DeployRun[]): boolean {
  return runs.filter(wentLive).length >= 2;
}

export function hasLiveHosting(runs: readonly DeployRun[]): boolean {
  return runs.some(wentLive);
}

/** A run that is not over, though its site is live already. */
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

/** What somebody has to add at the domain's provider, by host name. */
export function dnsRecordGroups(step: DeployStep, steps: readonly DeployStep[]): [string, DnsRecord[]][] {
  if (step.key !== "dns") return [];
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

/** Files that a page links to and that don't go live with it, since no website may serve their kind. */
export function leftOutFiles({ data: { leftOut } }: DeployStep): string[] {
  return Array.isArray(leftOut) ? leftOut.filter((name) => typeof name === "string") : [];
}

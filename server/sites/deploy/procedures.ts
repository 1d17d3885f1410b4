/*
 * Carries out the deploy requests of the page. Most functions send one request through `CloudRuns`
 * and wrap it in `asRpc`, so that a refusal by the cloud reaches the page with a fitting code. The
 * cloud keeps the runs; this machine only adds work of its own when it advances a run, checks
 * access or cleans up after a cancelled run.
 */
import { z } from "zod";
import {
  type DeployCheck,
  type DeployEnvironment,
  type DeployRun,
  deployTargetsSchema,
  hostingStatusSchema,
  trafficReportSchema,
} from "../../../common/deploy/records.js";
import { addressPart } from "../../lib/plain-name.js";
import { anObject } from "../../store/cloud/answer-shapes.js";
import { isMadeSince, makeOnce } from "../../store/cloud/make-once.js";
import type { SitesContext } from "../context.js";
import { deployCheckDeps } from "./access/operations.js";
import { deployPreflight } from "./access/preflight.js";
import { rowAccess as accessOfRows } from "./access/row-access.js";
import type { AdvancedRun } from "./advance-run.js";
import { ownBrain } from "./brain-api.js";
import { asRpc, CloudRuns, runPath } from "./cloud-runs.js";
import { findDeployedSite } from "./find-site.js";
import { removeScratchDir } from "./scratch.js";
import { endWorkHere } from "./work-here.js";

/**
 * Sent to the cloud as it is when a run starts, so a change of these fields changes the request.
 */
export interface StartInput {
  siteId: string;
  playbook: "hosting" | "wordpress";
  environment: DeployEnvironment;
  domain?: string;
  aliases?: string[];
  targetId?: string;
  options?: { hostChanges?: boolean; tagIds?: string[]; registryEntryId?: string };
}

/**
 * Passes no brain and no signal, so requests go to `ownBrain` and aren't aborted from here.
 */
const runsOf = ({ config }: SitesContext) => new CloudRuns(config);

export function targets(ctx: SitesContext) {
  return asRpc(runsOf(ctx).ask(deployTargetsSchema, "/api/deploy-targets"));
}

export function hosting(ctx: SitesContext, siteId?: string) {
  const query = siteId ? `?site=${encodeURIComponent(siteId)}` : "";
  return asRpc(runsOf(ctx).ask(hostingStatusSchema, `/api/deploy-hosting${query}`));
}

export function traffic(ctx: SitesContext) {
  return asRpc(runsOf(ctx).ask(trafficReportSchema, "/api/deploy-traffic"));
}

/**
 * Whether the user may deploy sites. Asks the team cloud that has the sites, even if the user has switched to a
 * client's cloud.
 */
export async function mayDeploy(ctx: SitesContext): Promise<{ canDeploySites: boolean }> {
  // Without a cloud there is nobody to ask, so the answer is no rather than an error.
  if (!ctx.getCloudConfig()) return { canDeploySites: false };
  const { canDeploySites } = await asRpc(runsOf(ctx).ask(anObject(), "/api/whoami"));
  // Only a literal `true` counts. A missing field or the text "true" gives false.
  return { canDeploySites: canDeploySites === true };
}

export async function access(
  { config }: SitesContext,
  input: { siteId: string; environment: DeployEnvironment; domain?: string; fresh?: boolean },
): Promise<DeployCheck[]> {
  const site = await asRpc(findDeployedSite(config, input.siteId));
  // An empty domain counts as none. It must come after `...input`, which would otherwise put the
  // empty string back.
  return deployPreflight({ ...input, site, domain: input.domain || undefined }, deployCheckDeps(config));
}

export function rowAccess(
  { config }: SitesContext,
  siteIds: readonly string[],
): Promise<Record<string, DeployCheck[]>> {
  return asRpc(accessOfRows(config, siteIds));
}

export function runs(ctx: SitesContext, siteId: string): Promise<DeployRun[]> {
  return asRpc(runsOfSite(ctx, siteId));
}

/**
 * Leaves cloud errors as they are. Both callers, `runs` and `restore`, convert them once with
 * `asRpc`.
 */
const runsOfSite = (ctx: SitesContext, siteId: string) =>
  runsOf(ctx).list(`?siteId=${encodeURIComponent(siteId)}`);

/**
 * `list` appends its argument to the path, so this reads "/api/deploy-runs/active".
 */
export function activeRuns(ctx: SitesContext): Promise<DeployRun[]> {
  return asRpc(runsOf(ctx).list("/active"));
}

export function run(ctx: SitesContext, runId: string): Promise<DeployRun> {
  return asRpc(runsOf(ctx).read(runId));
}

export function start(ctx: SitesContext, input: StartInput): Promise<DeployRun> {
  return asRpc(runsOf(ctx).post("/api/deploy-runs", input));
}

/**
 * Advances a run by a step, or by the step `idx` if it is given. The page sends only the run's id,
 * so the run is read first to learn its site, and an unknown run or site fails before any step is
 * claimed.
 */
export async function runNext(
  { config }: SitesContext,
  { runId, idx }: { runId: string; idx?: number },
): Promise<AdvancedRun> {
  const { siteId } = await asRpc(new CloudRuns(config).read(runId));
  const site = await asRpc(findDeployedSite(config, siteId));
  // Loaded only when a run is advanced. The import at the top is type-only and doesn't load the
  // module.
  const { advanceRun } = await import("./advance-run.js");
  return asRpc(advanceRun(runId, { config, site }, idx));
}

export function skip(
  ctx: SitesContext,
  { runId, idx, reason }: { runId: string; idx: number; reason: string },
): Promise<DeployRun> {
  return asRpc(runsOf(ctx).step(runId, idx, "skip", { reason }));
}

/**
 * Cancels a run. A step on this machine stops at once. A step on another machine stops when the cloud refuses its next
 * request.
 */
export async function cancel(ctx: SitesContext, runId: string): Promise<DeployRun> {
  // The cloud goes first: if it refuses, this throws, and the work and files on this machine stay
  // as they are.
  const cancelled = await asRpc(runsOf(ctx).post(`${runPath(runId)}/cancel`, {}));
  // Work must end before the folder is removed, because a running step may still use its files.
  await endWorkHere(runId);
  await removeScratchDir(runId);
  return cancelled;
}

/**
 * Points the site's address back at the version before the last deploy. A repeated request must not do this twice,
 * because the site would then go back two versions.
 */
export function restore(ctx: SitesContext, siteId: string): Promise<unknown> {
  // The list holds runs of every age and playbook. Only a restore made since the given time can be
  // the result of this request; an older one must not pass for it.
  const isRestore = ({ playbook, startedAt }: DeployRun, since: number) =>
    playbook === "restore" && isMadeSince(startedAt, since);
  // The key contains the site's id, so restores of two sites don't count as the same request.
  // `find` returns null if the cloud has no matching run.
  const work = makeOnce<unknown>(ownBrain(ctx.config), {
    dedupeKey: ["restored site", siteId],
    make: () => askSite(ctx, siteId, "restore"),
    find: async (since) => (await runsOfSite(ctx, siteId)).find((run) => isRestore(run, since)) ?? null,
  });
  return asRpc(work);
}

/** Takes the site offline for good. */
export function retireHosting(ctx: SitesContext, siteId: string): Promise<unknown> {
  return asRpc(askSite(ctx, siteId, "retire-hosting"));
}

/**
 * The empty object matters: `ask` sends a POST only if it gets a body, and would send a GET
 * without one. The answer is passed on without a check of its shape. Errors stay cloud errors, so
 * callers wrap this in `asRpc`.
 */
function askSite(ctx: SitesContext, siteId: string, verb: string): Promise<unknown> {
  return runsOf(ctx).ask(z.unknown(), `/api/deploy-sites/${addressPart(siteId, "site")}/${verb}`, {});
}

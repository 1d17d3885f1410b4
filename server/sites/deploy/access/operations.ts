import {
  deployTargetsSchema,
  type HostingStatus,
  hostingStatusSchema,
} from "../../../../common/deploy/records.js";
import type { AppConfig } from "../../../../common/records/config.js";
import type { WordpressConnection } from "../../../../common/records/wordpress-site.js";
import { once } from "../../../lib/once.js";
import { GITHUB_SILENT, isGhSignedIn, isGitHubSilent } from "../../../lib/process/repo-tools.js";
import { runProcess } from "../../../lib/process/run-process.js";
import { anObject } from "../../../store/cloud/answer-shapes.js";
import { orgConnectionsSnapshot } from "../../../store/cloud/org-connections.js";
import { wordpressConnection } from "../../wordpress/site-connections.js";
import { type BrainOf, ownBrain } from "../brain-api.js";
import { CloudRuns } from "../cloud-runs.js";

export interface GhResult {
  code: number;
  stdout: string;
}

/**
 * The questions that access checks ask other systems, such as GitHub. All checks of a request share one instance, so
 * that some of the questions are asked only once.
 */
export interface AccessOperations {
  /** Runs the GitHub CLI. Throws if GitHub doesn't answer. */
  gh(args: readonly string[], signal: AbortSignal): Promise<GhResult>;
  isSignedIn(): Promise<boolean>;
  whoami(): Promise<{ canDeploySites: boolean }>;
  /** Identifies the team cloud and the user, so that results aren't reused for another user. */
  identity(): Promise<string>;
  hosting(): Promise<HostingStatus>;
  /** Returns "other" if another organization's site uses the domain. With any other answer, the domain is available. */
  domainOwner(host: string): Promise<unknown>;
  /** Whom to ask for access to the shared design repository. Null if nobody is named. */
  dnaAccessContact(): string | null;
  wordpress(siteId: string): Promise<WordpressConnection>;
  /** Whom to ask for access to a deploy target. Null if nobody is named. */
  targetContact(targetId: string): Promise<string | null>;
  now(): number;
}

const GH_LIMIT_MS = 20_000;

export function deployCheckDeps(config: AppConfig, brain: BrainOf = ownBrain): AccessOperations {
  const cloud = new CloudRuns(config, brain);
  const askWhoami = once(() => cloud.ask(anObject(), "/api/whoami"));
  return {
    async gh(args, signal) {
      const run = await runProcess("gh", args, { timeoutMs: GH_LIMIT_MS, signal });
      if (isGitHubSilent(run)) throw new Error(GITHUB_SILENT);
      return run;
    },
    isSignedIn: once(() => isGhSignedIn("gh", GH_LIMIT_MS)),
    whoami: async () => ({ canDeploySites: (await askWhoami()).canDeploySites === true }),
    async identity() {
      const { quellanSub, name } = await askWhoami().catch(() => ({ quellanSub: null, name: null }));
      return `${config.cloud?.workersUrl ?? ""}:${quellanSub || name || "unknown"}`;
    },
    hosting: () => cloud.ask(hostingStatusSchema, "/api/deploy-hosting"),
    async domainOwner(host) {
      const path = `/api/deploy-domain?hostname=${encodeURIComponent(host)}`;
      return (await cloud.ask(anObject(), path)).owner;
    },
    dnaAccessContact: () => contactOf(orgConnectionsSnapshot().connections.dna?.config.accessContact),
    wordpress: (siteId) => wordpressConnection(config, siteId),
    async targetContact(targetId) {
      const { targets } = await cloud.ask(deployTargetsSchema, "/api/deploy-targets");
      return contactOf(targets.find(({ id }) => id === targetId)?.accessContact);
    },
    now: Date.now,
  };
}

function contactOf(value: unknown): string | null {
  return (typeof value === "string" && value.trim()) || null;
}

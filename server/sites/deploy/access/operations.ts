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

/** What the access checks ask of the world. One for all checks of a call, which then share the answers. */
export interface AccessOperations {
  /** Throws when GitHub could not be asked. */
  gh(args: readonly string[], signal: AbortSignal): Promise<GhResult>;
  isSignedIn(): Promise<boolean>;
  whoami(): Promise<{ canDeploySites: boolean }>;
  /** Tells users and their organizations apart. */
  identity(): Promise<string>;
  hosting(): Promise<HostingStatus>;
  /** "other" for a domain of another organization's site. */
  domainOwner(host: string): Promise<unknown>;
  /** Who gives access to the shared design repository. */
  dnaAccessContact(): string | null;
  wordpress(siteId: string): Promise<WordpressConnection>;
  /** Who gives access to a deploy target. */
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

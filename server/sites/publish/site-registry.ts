import { withoutPalette } from "../../../common/designs/slugs.js";
import type { DnaPushResult } from "../../../common/designs/sync-failure.js";
import type { Card } from "../../../common/records/board.js";
import { gitRead } from "../../agents/git/run-git.js";
import { addressPart } from "../../lib/plain-name.js";
import { type CloudConnection, cloudGet, cloudRequest } from "../../store/cloud/cloud-api.js";
import { hasDesignDnaFiles } from "../repo/dna-files.js";

/** A client's site, as the team keeps its list. */
export interface DeployedSite {
  id: string;
  name: string;
  clientSlug?: string | null;
  repo?: string | null;
  repoPath?: string | null;
}

export async function listDeployedSites(cloud: CloudConnection): Promise<DeployedSite[]> {
  const { sites } = await cloudGet<{ sites?: DeployedSite[] }>(cloud, "/api/deployed-sites");
  return Array.isArray(sites) ? sites : [];
}

/** Where a site's source is kept: in a repository of its own, or in the one that all designs share. */
export type SiteSource = { kind: "own-repo"; repo: string } | { kind: "monorepo" };

export function siteRepoKind(site: DeployedSite | null | undefined): SiteSource {
  const repo = site?.repo?.trim();
  return repo && site?.repoPath?.trim() === "." ? { kind: "own-repo", repo } : { kind: "monorepo" };
}

export async function shouldPushToDnaRepo(
  source: SiteSource,
  folder: string,
  { siteId }: Pick<Card, "siteId">,
): Promise<boolean> {
  return source.kind === "monorepo" && (Boolean(siteId) || (await hasDesignDnaFiles(folder)));
}

/** Why a site may not be published yet: its source has not reached its own repository. Null when it has. */
export async function siteRepoReadiness(folder: string): Promise<string | null> {
  const inside = await gitRead(folder, ["rev-parse", "--git-dir"]);
  // Without git nobody knows.
  if (inside.code === -1) throw new Error(inside.stderr);
  if (inside.code !== 0)
    return `${folder} is not a git repository, so there is nowhere for this site's source to have reached.`;
  const { stdout: status } = await gitRead(folder, ["status", "--porcelain"], { check: true });
  const changes = status.split("\n").filter(Boolean).length;
  if (changes > 0)
    return `This site has ${changes} uncommitted change${changes === 1 ? "" : "s"}. Commit and push them, then publish.`;
  const unpushed = await gitRead(folder, ["rev-list", "--count", "@{u}..HEAD"]);
  if (unpushed.code !== 0)
    return "This site's branch is not tracking a remote, so its source has never reached GitHub. Push it, then publish.";
  const commits = Number(unpushed.stdout.trim());
  if (commits === 0) return null;
  return `This site has ${commits} commit${commits === 1 ? "" : "s"} that are not pushed. Push them, then publish.`;
}

export type RegistryAction =
  | { kind: "repoint"; siteId: string; repoPath: string; lastDeployedAt: string }
  | { kind: "create"; name: string; clientSlug: string; repoPath: string };

/** What the list of sites has to learn of a design that reached the shared repository; null for any other. */
export function siteRegistryAction(
  { siteId }: Pick<Card, "siteId">,
  push: DnaPushResult | null | undefined,
  site: { title: string; clientSlug: string },
  now: Date,
): RegistryAction | null {
  if (!push?.pushed || !push.repoPath) return null;
  const { repoPath } = push;
  if (siteId) return { kind: "repoint", siteId, repoPath, lastDeployedAt: now.toISOString() };
  return { kind: "create", name: withoutPalette(site.title), clientSlug: site.clientSlug, repoPath };
}

/** Gives the id of a site that is new in the list. */
export async function updateSiteRegistry(
  cloud: CloudConnection,
  action: RegistryAction,
): Promise<string | null> {
  const { kind, ...fields } = action;
  if (action.kind === "repoint") {
    const { repoPath, lastDeployedAt } = action;
    const path = `/api/deployed-sites/${addressPart(action.siteId, "site")}`;
    await cloudRequest(cloud, path, "PATCH", { repoPath, lastDeployedAt });
    return null;
  }
  const site = { ...fields, platform: "static", status: "candidate" };
  const answer = await cloudRequest<{ id?: unknown }>(cloud, "/api/deployed-sites", "POST", site);
  const id = answer?.id;
  return typeof id === "string" || typeof id === "number" ? String(id) : null;
}

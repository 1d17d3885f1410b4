import type { DeployedSite } from "../../../common/records/deployed-site.js";
import { isSameRepo } from "./repo-address.js";

/** Where a site's build is kept: in the repository that all designs share, or in one of its own. */
export type SiteSource =
  { kind: "shared"; repoPath: string } | { kind: "own"; repo: string; repoPath: string };

/** Returns where a site's build is kept. Null if the list has no path for it. */
export function siteSource(
  row: Pick<DeployedSite, "repo" | "repoPath">,
  designRepo: string | null,
): SiteSource | null {
  const repoPath = row.repoPath?.trim();
  if (!repoPath) return null;
  const repo = row.repo?.trim();
  const isShared = !repo || (designRepo !== null && isSameRepo(repo, designRepo));
  return isShared ? { kind: "shared", repoPath } : { kind: "own", repo, repoPath };
}

/** Returns the row in the list that has the same source as a site. */
export function findRegisteredRow(
  rows: readonly DeployedSite[],
  site: Pick<DeployedSite, "repo" | "repoPath">,
  designRepo: string | null,
): DeployedSite | undefined {
  const wanted = siteSource(site, designRepo);
  return rows.find((row) => {
    const source = siteSource(row, designRepo);
    if (!source || !wanted || normalizedPath(source) !== normalizedPath(wanted)) return false;
    if (source.kind === "own" && wanted.kind === "own") return isSameRepo(source.repo, wanted.repo);
    return source.kind === wanted.kind;
  });
}

function normalizedPath({ repoPath }: SiteSource): string {
  return repoPath
    .split("/")
    .filter((part) => part && part !== ".")
    .join("/");
}

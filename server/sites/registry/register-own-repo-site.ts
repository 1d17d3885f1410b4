import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DeployedSite } from "../../../common/records/deployed-site.js";
import { GitCommandError } from "../../agents/git/git-call.js";
import { resolvesInside } from "../../agents/git/inside.js";
import { CLONE_TIMEOUT_MS, gitNew } from "../../agents/git/run-git.js";
import { errorMessage } from "../../lib/log.js";
import { AS_GH } from "../repo/clone-git.js";
import { readDesignAt } from "../repo/repo-designs.js";
import type { DeployedSites } from "./deployed-sites.js";
import { changesFromDna, rowFromDna } from "./dna-row.js";
import { repoPathError } from "./path-rules.js";
import { isOnGitHub, listedRepo, repoUrl, withoutLogins } from "./repo-address.js";
import { findRegisteredRow } from "./site-source.js";

/** The message can be shown to the user as it is. */
export class OwnRepoRegistrationError extends Error {
  override name = "OwnRepoRegistrationError";
}

export interface RegisteredSite {
  action: "created" | "updated";
  id: string;
  row: Pick<DeployedSite, "name"> & { status: string };
}

/**
 * Adds a site with its own repository to the list of sites, or updates its row. The data comes from the `dna.json` in
 * that repository.
 */
export async function registerOwnRepoSite(
  { repo, repoPath }: { repo: string; repoPath: string },
  sites: DeployedSites,
  designRepo: string | null,
): Promise<RegisteredSite> {
  const refusal = repoPathError(repoPath);
  if (refusal) throw new OwnRepoRegistrationError(refusal);
  const folder = await mkdtemp(join(tmpdir(), "site-register-"));
  try {
    const record = await readRecord(repo, repoPath, join(folder, "site"));
    const row = rowFromDna(listedRepo(repo), repoPath, record);
    const known = findRegisteredRow(await sites.list(), row, designRepo);
    if (known) {
      await sites.update(known.id, changesFromDna(row));
      const status = row.liveUrl ? row.status : known.status;
      return { action: "updated", id: known.id, row: { name: row.name, status: status ?? "" } };
    }
    const id = await sites.create(row);
    return { action: "created", id: id ?? "", row: { name: row.name, status: row.status ?? "" } };
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

async function readRecord(repo: string, repoPath: string, clone: string) {
  const name = withoutLogins(repo);
  const asGh = isOnGitHub(repo) ? AS_GH : [];
  const args = [...asGh, "clone", "--depth", "1", "--quiet", "--", repoUrl(repo), clone];
  await gitNew(args, { check: true, timeoutMs: CLONE_TIMEOUT_MS }).catch((error: unknown) => {
    const reason = error instanceof GitCommandError ? error.reason : errorMessage(error);
    throw new OwnRepoRegistrationError(`Failed to clone ${name}: ${withoutLogins(reason)}`);
  });
  if (!(await resolvesInside(clone, join(clone, repoPath, "dna.json"))))
    throw new OwnRepoRegistrationError(
      `"${repoPath}" in ${name} leads outside the repo through a symlink, so it was not read.`,
    );
  const record = await readDesignAt(clone, repoPath);
  if (!record) throw new OwnRepoRegistrationError(`${name} has no readable dna.json at "${repoPath}".`);
  return record;
}

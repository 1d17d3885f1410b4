import { rename } from "node:fs/promises";
import { parseJson } from "../../../common/json.js";
import { normalizeRepoIdentity } from "../../../common/repo-identity.js";
import { entryExists } from "../../lib/file-there.js";
import { log } from "../../lib/log.js";
import { runProcess } from "../../lib/process/run-process.js";
import { orgConnectionsSnapshot } from "../../store/cloud/org-connections.js";
import { getOtherDesignRepoDir } from "../../store/paths.js";
import { isSameRepo, listedRepo, repoUrl } from "../registry/repo-address.js";
import { cloneGitLine } from "./clone-git.js";
import { DnaGitError } from "./dna-git-error.js";

const VIEW_LIMIT_MS = 20_000;

/** The repository and folder of the clone that was checked last, so that it needn't be checked again. */
let confirmed = "";

const keyOf = (dir: string, repo: string) => `${repo} ${dir}`;

export function confirmClone(dir: string, repo: string | undefined): void {
  confirmed = keyOf(dir, repo ?? "");
}

/** Checks by the address of its remote whether a clone belongs to this repository. */
export async function isCloneOf(dir: string, repo: string): Promise<boolean> {
  return confirmed === keyOf(dir, repo) || isSameRepo(await originOf(dir), repo);
}

const originOf = (dir: string) =>
  cloneGitLine(dir, ["config", "--get", "remote.origin.url"], { check: false });

/**
 * Moves the clone of a previous organization aside, with its uncommitted edits and unpushed commits. Moves the current
 * organization's clone back if there is one, because users switch back and forth. The caller must hold the clone's
 * lock.
 */
export async function switchClone(dir: string, repo: string | undefined): Promise<void> {
  // Change nothing until the team cloud has answered, because `repo` is only this machine's own setting until then.
  if (!repo || !orgConnectionsSnapshot().known || confirmed === keyOf(dir, repo)) return;
  const origin = await originOf(dir);
  if (origin && !isSameRepo(origin, repo)) {
    // GitHub still accepts the old name of a renamed repository, so compare the addresses that it reports.
    const [wanted, current] = [await addressOnGitHub(repo), await addressOnGitHub(origin)];
    if (!wanted)
      throw new DnaGitError(
        "no-access",
        `The DNA repo ${repo} was not found on GitHub for your account. This machine's designs are still those of ${listedRepo(origin)}, and nothing was sent there.`,
      );
    if (wanted !== current) {
      const aside = await findFreePath(getOtherDesignRepoDir(nameOf(current ?? origin)));
      log(
        "dna-git",
        `the organization's designs are in ${repo} now; those of ${listedRepo(origin)} go to ${aside}`,
      );
      await rename(dir, aside);
      const known = getOtherDesignRepoDir(nameOf(wanted));
      if (await entryExists(known)) await rename(known, dir);
      else return;
    }
  }
  confirmClone(dir, repo);
}

/**
 * If there is no clone at `dir`, moves this repository's clone back there and returns true. That clone may have been
 * moved aside before cloning another organization's repository failed.
 */
export async function restoreClone(dir: string, repo: string | undefined): Promise<boolean> {
  if (!repo || !orgConnectionsSnapshot().known || (await entryExists(dir))) return false;
  const aside = getOtherDesignRepoDir(nameOf(repo));
  if (!(await entryExists(aside))) return false;
  await rename(aside, dir);
  return true;
}

const nameOf = (address: string) => encodeURIComponent(normalizeRepoIdentity(repoUrl(address)) ?? address);

async function findFreePath(path: string): Promise<string> {
  let free = path;
  for (let next = 2; await entryExists(free); next += 1) free = `${path}.${next}`;
  return free;
}

/**
 * Returns the address that GitHub reports for a repository. Null if the user's account can't see it. Throws if GitHub
 * doesn't answer.
 */
async function addressOnGitHub(repo: string): Promise<string | null> {
  if (repo.startsWith("-")) return null;
  const run = await runProcess("gh", ["repo", "view", repo, "--json", "url"], { timeoutMs: VIEW_LIMIT_MS });
  const { url }: { url?: unknown } = Object(run.code === 0 ? parseJson(run.stdout) : null);
  if (typeof url === "string") return url;
  if (/could not resolve to a repository/i.test(run.stderr)) return null;
  throw new DnaGitError(
    "git-failed",
    `Whether this machine has the designs of ${repo} could not be looked up on GitHub, so nothing was sent. Try again in a moment.`,
  );
}

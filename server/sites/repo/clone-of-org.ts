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

/** The last clone that was found to be of the repository that it should be of. */
let confirmed = "";

const keyOf = (dir: string, repo: string) => `${repo} ${dir}`;

export function confirmClone(dir: string, repo: string | undefined): void {
  confirmed = keyOf(dir, repo ?? "");
}

/** Whether the clone is of this repository, as far as its address tells. */
export async function isCloneOf(dir: string, repo: string): Promise<boolean> {
  return confirmed === keyOf(dir, repo) || isSameRepo(await originOf(dir), repo);
}

const originOf = (dir: string) =>
  cloneGitLine(dir, ["config", "--get", "remote.origin.url"], { check: false });

/**
 * Moves the clone of a former organization aside, with its open edits and unsent commits, and takes back the one of the
 * present organization where there is one: people switch to and fro. For who has the clone alone.
 */
export async function putOtherCloneAside(dir: string, repo: string | undefined): Promise<void> {
  // Until the team cloud has told, this machine's own setting stands in.
  if (!repo || !orgConnectionsSnapshot().known || confirmed === keyOf(dir, repo)) return;
  const origin = await originOf(dir);
  if (origin && !isSameRepo(origin, repo)) {
    // GitHub forwards a repository that was renamed.
    const [wanted, current] = [await addressOnGitHub(repo), await addressOnGitHub(origin)];
    if (!wanted)
      throw new DnaGitError(
        "no-access",
        `The DNA repo ${repo} was not found on GitHub for your account. This machine's designs are still those of ${listedRepo(origin)}, and nothing was sent there.`,
      );
    if (wanted !== current) {
      const aside = await freePlace(getOtherDesignRepoDir(nameOf(current ?? origin)));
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
 * Takes back the clone of this repository that lies aside, where none is in its place: the first look at another
 * organization may have been cut off before there was one.
 */
export async function takeCloneBack(dir: string, repo: string | undefined): Promise<boolean> {
  if (!repo || !orgConnectionsSnapshot().known || (await entryExists(dir))) return false;
  const aside = getOtherDesignRepoDir(nameOf(repo));
  if (!(await entryExists(aside))) return false;
  await rename(aside, dir);
  return true;
}

const nameOf = (address: string) => encodeURIComponent(normalizeRepoIdentity(repoUrl(address)) ?? address);

async function freePlace(place: string): Promise<string> {
  let free = place;
  for (let next = 2; await entryExists(free); next += 1) free = `${place}.${next}`;
  return free;
}

/** Null for a repository that this account can't see. */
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

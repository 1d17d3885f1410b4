import { createHash } from "node:crypto";
import { rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { gitNew } from "../../../agents/git/run-git.js";
import { entryExists } from "../../../lib/file-there.js";
import { extractCommit } from "../../registry/extract-commit.js";
import { AS_GH, cloneGitLine } from "../../repo/clone-git.js";
import { readCloneState } from "../../repo/clone-state.js";
import { withDesignRepo } from "../../repo/design-repo.js";
import { findBuild } from "../../updates/find-build.js";
import type { MachineStep } from "../machine-step.js";
import { type PagesSource, pagesSource } from "../source.js";
import type { StepLog } from "./step-log.js";

export interface FetchedPages {
  commit: string;
  /** "<owner/name>@<commit>:<path>". Fetching it again returns the same files. */
  sourceRef: string;
  /** The folder with the pages, inside the run's folder on this machine. */
  dir: string;
}

type Fetch = Pick<MachineStep, "scratchDir" | "signal"> & { log: StepLog };

const SOURCE_REF = /^([^@]+)@([0-9a-f]{40}|[0-9a-f]{64}):(.+)$/;

/** Fetches the site's newest pushed commit. */
export function fetchNewest(site: Pick<MachineStep, "site">["site"], fetch: Fetch): Promise<FetchedPages> {
  return fetchPages(pagesSource(site), null, fetch);
}

/** Fetches exactly what an earlier step fetched, possibly on another machine. */
export async function fetchAgain(sourceRef: unknown, fetch: Fetch): Promise<FetchedPages> {
  const [, repo, commit, path] = (typeof sourceRef === "string" && SOURCE_REF.exec(sourceRef)) || [];
  if (!repo || !commit || !path) throw new Error("The fetch step recorded no source.");
  return fetchPages(pagesSource({ repo, repoPath: path }), commit, fetch);
}

/** Returns the folder for the pages of one commit. If the folder exists, it is complete. */
export function pagesDirOf(scratchDir: string, sourceRef: string): string {
  return join(scratchDir, `source-${createHash("sha256").update(sourceRef).digest("hex").slice(0, 16)}`);
}

async function fetchPages(
  source: PagesSource | string,
  wanted: string | null,
  fetch: Fetch,
): Promise<FetchedPages> {
  if (typeof source === "string") throw new Error(source);
  const withRepo = source.kind === "shared" ? withSharedClone : withOwnClone;
  return withRepo(source.repo, wanted, fetch, async (clone, commit) => {
    const folder = source.folder || ".";
    const sourceRef = `${source.repo}@${commit}:${folder}`;
    const dir = pagesDirOf(fetch.scratchDir, sourceRef);
    if (!(await entryExists(dir))) {
      const build = await findBuild(clone, commit, folder);
      // Never publish a whole repository, because it contains more than pages.
      if (!build?.hasIndex || build.folder === "") {
        const outputFolder = folder === "." ? "output" : `${folder}/output`;
        throw new Error(`${source.repo} has no ${outputFolder}/index.html at ${commit}.`);
      }
      const part = `${dir}.part`;
      await rm(part, { recursive: true, force: true });
      await extractCommit(clone, commit, build.folder, part, fetch.signal);
      await rename(part, dir);
    }
    return { commit, sourceRef, dir };
  });
}

type UseClone = (dir: string, commit: string) => Promise<FetchedPages>;

/**
 * Calls `use` with the shared clone. Locks the clone only while updating it and copying files out of it, because other
 * tasks wait for the lock.
 */
async function withSharedClone(
  repo: string,
  wanted: string | null,
  { log, signal }: Fetch,
  use: UseClone,
): Promise<FetchedPages> {
  log.add(`$ git pull --ff-only (DNA repo ${repo}, cloned on first use)`);
  let fetched: FetchedPages | null = null;
  const task = async (begin: () => void) => {
    await withDesignRepo(async ({ dir }) => {
      begin();
      log.add("exit 0");
      fetched = await use(dir, wanted ?? (await newestOfRemote(dir, repo)));
    });
  };
  await waitUnlessAborted(signal, task).catch((error: unknown) => {
    // If the pages have been fetched, ignore the error, because it is about other commits that wait in the clone to be
    // pushed.
    if (fetched === null) throw error;
  });
  if (fetched === null) throw new Error(`${repo} could not be fetched.`);
  return fetched;
}

/** Returns the newest pushed commit, because other machines can't fetch an unpushed one. */
async function newestOfRemote(dir: string, repo: string): Promise<string> {
  const { branch, remote } = await readCloneState(dir);
  const commit = branch === null ? undefined : remote.get(branch);
  if (!commit) throw new Error(`${repo} has no commit yet.`);
  return commit;
}

/** Stops waiting for the clone's lock when the step is stopped, because another task may hold the lock for an hour. */
function waitUnlessAborted<T>(signal: AbortSignal, work: (begin: () => void) => Promise<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    const stop = () => reject(signal.reason);
    const begin = () => {
      signal.throwIfAborted();
      signal.removeEventListener("abort", stop);
    };
    signal.addEventListener("abort", stop, { once: true });
    work(begin)
      .then(resolve, reject)
      .finally(() => signal.removeEventListener("abort", stop));
  });
}

const FETCH_LIMIT_MS = 600_000;

async function withOwnClone(
  repo: string,
  wanted: string | null,
  { log, signal, scratchDir }: Fetch,
  use: UseClone,
): Promise<FetchedPages> {
  const clone = join(scratchDir, "clone");
  await rm(clone, { recursive: true, force: true });
  try {
    const env = { ...process.env, GIT_TERMINAL_PROMPT: "0" };
    const settings = ["--", "--origin", "origin", "--depth", "1", "--no-checkout"];
    await log.run("gh", ["repo", "clone", repo, clone, ...settings], { cwd: scratchDir, env });
    const newest = await cloneGitLine(clone, ["rev-parse", "HEAD"]);
    const commit = wanted ?? newest;
    if (commit !== newest) {
      const args = ["fetch", "--quiet", "--depth", "1", "origin", commit];
      log.add(`$ git ${args.join(" ")}`);
      await gitNew([...AS_GH, ...args], { cwd: clone, env, signal, timeoutMs: FETCH_LIMIT_MS, check: true });
      log.add("exit 0");
    }
    return await use(clone, commit);
  } finally {
    await rm(clone, { recursive: true, force: true });
  }
}

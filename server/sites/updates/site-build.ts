import { errorMessage, logWarning } from "../../lib/log.js";
import { wait } from "../../lib/wait.js";
import { getDesignRepoDir } from "../../store/paths.js";
import { assertFolderTrusted, FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import type { SiteSource } from "../registry/site-source.js";
import { cloneGit, cloneGitLine } from "../repo/clone-git.js";
import { isDesignRepoHere, STUDIO_EDIT, withDesignRepo } from "../repo/design-repo.js";
import { findBuild } from "./find-build.js";
import { fetchOwnSite } from "./own-site.js";

/** A site's pages aren't where the list says that they are. */
export class SitePullError extends Error {
  override name = "SitePullError";
}

/** A site's pages. Their git objects are in the repository for this machine's designs. */
export interface SiteBuild {
  tree: string;
  /** The commit that has these pages, if the site has its own repository. */
  commit?: string;
}

/**
 * Fetches the current pages of a site. If the site has its own repository, prefers the card's branch there to the
 * published pages.
 */
export async function fetchSiteBuild(repo: string, source: SiteSource, cardId?: string): Promise<SiteBuild> {
  if (source.kind === "own") return fetchOwnSite(repo, source, cardId);
  const { repoPath } = source;
  const tree = await readSharedRepo((dir) => copySharedBuild(repo, dir, repoPath));
  if (tree) return { tree };
  throw new SitePullError(
    `${repoPath} has no build in the monorepo. It may have been moved or renamed; fix the site's path in the registry.`,
  );
}

/** Short, because an agent or the user is waiting. */
const UPDATE_LIMIT_MS = 30_000;

/**
 * Updates the shared clone and reads its commits. If the update fails, reads what this machine has. That is good
 * enough, because the newest pages are merged before anything is published.
 */
export async function readSharedRepo<T>(read: (dir: string) => Promise<T>): Promise<T> {
  try {
    // Without a clone there is nothing else to read, so wait as long as cloning takes.
    const limit = (await isDesignRepoHere()) ? [outOfTime()] : [];
    await Promise.race([withDesignRepo(async () => undefined), ...limit]);
  } catch (error) {
    if (error instanceof FolderNotTrustedError || !(await isDesignRepoHere())) throw error;
    logWarning("site-update", `the site is taken from this machine's copy: ${errorMessage(error)}`);
  }
  // Read without the clone's lock, because reading commits doesn't need it and others may hold it for an hour.
  const dir = getDesignRepoDir();
  await assertFolderTrusted(dir, "git");
  return read(dir);
}

async function outOfTime(): Promise<never> {
  await wait(UPDATE_LIMIT_MS, { unref: true });
  throw new Error("others are at work in it");
}

/** Copies a site's pages from the shared clone into `repo`, and returns their tree. Null if there are none. */
export async function copySharedBuild(
  repo: string,
  clone: string,
  repoPath: string,
  commit = "HEAD",
): Promise<string | null> {
  const build = await findBuild(clone, commit, repoPath);
  if (!build?.hasIndex) return null;
  await copyTree(repo, clone, build.tree);
  return build.tree;
}

/** Like `copySharedBuild`, but copies the pages as a card last pushed them, without later edits from the studio. */
export async function copyLastPush(repo: string, clone: string, repoPath: string): Promise<string | null> {
  const log = ["log", "-1", "--format=%H", "--invert-grep", `--grep=^${STUDIO_EDIT} `, "HEAD"];
  const commit = await cloneGitLine(clone, [...log, "--", `${repoPath}/output`], { check: false });
  return commit ? copySharedBuild(repo, clone, repoPath, commit) : null;
}

/** Copies a folder's objects from one repository into another, without their history. */
export async function copyTree(repo: string, from: string, tree: string): Promise<void> {
  const [theirs, ours] = await Promise.all([objectsOf(from), objectsOf(repo)]);
  await cloneGit(repo, ["pack-objects", "--revs", "--non-empty", "--quiet", `${ours}/pack/pack`], {
    input: `${tree}\n`,
    env: { GIT_ALTERNATE_OBJECT_DIRECTORIES: theirs },
  });
}

function objectsOf(repo: string): Promise<string> {
  return cloneGitLine(repo, ["rev-parse", "--path-format=absolute", "--git-path", "objects"]);
}

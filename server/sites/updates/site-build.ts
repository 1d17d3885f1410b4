import { errorMessage, logWarning } from "../../lib/log.js";
import { wait } from "../../lib/wait.js";
import { getDesignRepoDir } from "../../store/paths.js";
import { assertFolderTrusted, FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import type { SiteSource } from "../registry/site-source.js";
import { cloneGit, cloneGitLine } from "../repo/clone-git.js";
import { isDesignRepoHere, STUDIO_EDIT, withDesignRepo } from "../repo/design-repo.js";
import { findBuild } from "./find-build.js";
import { fetchOwnSite } from "./own-site.js";

/** A site whose pages can't be found where the list says they are. */
export class SitePullError extends Error {
  override name = "SitePullError";
}

/** A site's pages, among the objects of the repository in which designs are made. */
export interface SiteBuild {
  tree: string;
  /** The commit that they are of, in a repository of the site's own. */
  commit?: string;
}

/** Fetches a site as it is now. A card's own branch of the site's repository comes before what is published. */
export async function fetchSiteBuild(repo: string, source: SiteSource, cardId?: string): Promise<SiteBuild> {
  if (source.kind === "own") return fetchOwnSite(repo, source, cardId);
  const { repoPath } = source;
  const tree = await readSharedRepo((dir) => takeSharedBuild(repo, dir, repoPath));
  if (tree) return { tree };
  throw new SitePullError(
    `${repoPath} has no build in the monorepo. It may have been moved or renamed; fix the site's path in the registry.`,
  );
}

/** An agent, or a person, waits for it. */
const UPDATE_LIMIT_MS = 30_000;

/**
 * Reads what the shared clone has committed. What this machine has is better than nothing: the newest pages are merged
 * before anything is published.
 */
export async function readSharedRepo<T>(read: (dir: string) => Promise<T>): Promise<T> {
  try {
    // Without any clone there is nothing else to read, however long it takes.
    const limit = (await isDesignRepoHere()) ? [outOfTime()] : [];
    await Promise.race([withDesignRepo(async () => undefined), ...limit]);
  } catch (error) {
    if (error instanceof FolderNotTrustedError || !(await isDesignRepoHere())) throw error;
    logWarning("site-update", `the site is taken from this machine's copy: ${errorMessage(error)}`);
  }
  // Commits stand whoever has the clone meanwhile, and that can take an hour.
  const dir = getDesignRepoDir();
  await assertFolderTrusted(dir, "git");
  return read(dir);
}

async function outOfTime(): Promise<never> {
  await wait(UPDATE_LIMIT_MS, { unref: true });
  throw new Error("others are at work in it");
}

/** Null for a place without pages. */
export async function takeSharedBuild(
  repo: string,
  clone: string,
  repoPath: string,
  commit = "HEAD",
): Promise<string | null> {
  const build = await findBuild(clone, commit, repoPath);
  if (!build?.hasIndex) return null;
  await takeTree(repo, clone, build.tree);
  return build.tree;
}

/** The same of a card's own folder, as its card has pushed it last: what came after that is the studio's. */
export async function takeLastPush(repo: string, clone: string, repoPath: string): Promise<string | null> {
  const log = ["log", "-1", "--format=%H", "--invert-grep", `--grep=^${STUDIO_EDIT} `, "HEAD"];
  const commit = await cloneGitLine(clone, [...log, "--", `${repoPath}/output`], { check: false });
  return commit ? takeSharedBuild(repo, clone, repoPath, commit) : null;
}

/** Copies a folder's objects as they are from one repository into another, without the history around them. */
export async function takeTree(repo: string, from: string, tree: string): Promise<void> {
  const [theirs, ours] = await Promise.all([objectsOf(from), objectsOf(repo)]);
  await cloneGit(repo, ["pack-objects", "--revs", "--non-empty", "--quiet", `${ours}/pack/pack`], {
    input: `${tree}\n`,
    env: { GIT_ALTERNATE_OBJECT_DIRECTORIES: theirs },
  });
}

function objectsOf(repo: string): Promise<string> {
  return cloneGitLine(repo, ["rev-parse", "--path-format=absolute", "--git-path", "objects"]);
}

import { realpath } from "node:fs/promises";
import { basename, dirname, join, relative, sep } from "node:path";
import { isInside } from "../../../lib/paths-inside.js";
import { shortReason, trustEntry } from "../entry.js";
import { findIrregularFile, type GitFolders, resolveGitEntry } from "../git-scan/git-folders.js";
import { gitlinkPaths } from "../git-scan/index-listing.js";
import type { IndexLister } from "../git-scan/list-index.js";
import { MAX_INDEX_BYTES, repositoryArgs, runScanGit } from "../git-scan/run-scan-git.js";
import { pathsLeadingOut } from "../git-scan/walk-gitlinks.js";
import { GIT_CALLS_AT_ONCE, mapInParallel } from "../map-in-parallel.js";
import type { FolderTrustEntry } from "../types.js";
import { shownPath } from "./findings.js";
import { type FoundRepository, findPlainRepositories } from "./nested-repositories.js";
import { pluginManifest } from "./plugin.js";
import { walkFolder } from "./walk-folder.js";

const MAX_FOLDERS = 2_048;
const MAX_REPOSITORIES = 2_048;
const LISTING_MS = 6_000;

/**
 * Lists everything in `.claude` folders, links with that name, nested repositories, and `HEAD` files, by which git
 * recognises other repositories. Lists them whether they are tracked, ignored or neither. Ignores upper and lower case,
 * because the agent does so on some systems.
 */
const LIST_AGENT_FILES = [
  "ls-files",
  "-z",
  "-o",
  "--",
  ":(glob,icase)**/.claude/**",
  ":(glob,icase)**/.claude",
  ":(glob)**/",
  ":(glob,icase)**/HEAD",
];
/** Lists the `HEAD` files that the repository tracks. */
const LIST_TRACKED_HEADS = ["ls-files", "-z", "--", ":(glob,icase)**/HEAD"];
const LIST_PLUGINS = ":(glob,icase)**/.claude-plugin/plugin.json";
const CLAUDE_FOLDER = ".claude";

/** A path from which the agent may load something. The findings name files by their path relative to `base`. */
export interface NestedLocation {
  path: string;
  base: string;
  /** The linked worktree that contains the path. Null if there is none. */
  worktree: string | null;
}

export interface NestedListing {
  claudeFolders: NestedLocation[];
  plugins: NestedLocation[];
  repositories: FoundRepository[];
  entries: FolderTrustEntry[];
  /** Whether there are more nested repositories than are listed. */
  isCapped: boolean;
  /** Whether a search without git's help was complete. False if it reached its limit. */
  isWalkComplete: boolean;
  failed: boolean;
}

interface NestedRepository extends GitFolders {
  folder: string;
  workTree: string;
  base: string;
  worktree: string | null;
  /** Whether the scan of git's settings also finds this repository, as it does if an index names it. */
  isKnown: boolean;
}

/** Finds the `.claude` folders and plugins below a folder, including those in nested repositories. */
export async function listNested(
  folder: string,
  base: string,
  top: string | null,
  listIndex: IndexLister,
): Promise<NestedListing> {
  const search = new NestedSearch(folder, base, listIndex);
  const git = top === null ? null : await resolveGitEntry(top);
  const origin = { base, worktree: null };
  if (top === null || git === null) await search.walk({ ...origin, path: folder });
  else await search.listRepositories({ ...origin, ...git, folder, workTree: top, isKnown: true });
  return search.result(git?.commonDir);
}

/** Puts this checkout first, so that what other checkouts also contain is reported as this one's. */
function ownFirst(a: NestedLocation, b: NestedLocation): number {
  const difference = Number(a.worktree !== null) - Number(b.worktree !== null);
  return difference || (a.path < b.path ? -1 : 1);
}

class NestedSearch {
  private readonly claudeFolders = new Map<string, NestedLocation>();
  private readonly plugins = new Map<string, NestedLocation>();
  private readonly repositories = new Map<string, FoundRepository>();
  /** The paths of files called `HEAD`. Git may treat their folders as repositories. */
  private readonly heads: string[] = [];
  private readonly entries: FolderTrustEntry[] = [];
  private foldersWalked = 0;
  private isCapped = false;
  private isWalkComplete = true;
  private failed = false;

  constructor(
    private readonly root: string,
    private readonly base: string,
    private readonly listIndex: IndexLister,
  ) {}

  async result(ownFolder: string | undefined): Promise<NestedListing> {
    const inOrder = (locations: Map<string, NestedLocation>) => [...locations.values()].sort(ownFirst);
    const nested = [...this.repositories.values()];
    const known = [...(ownFolder ? [{ folder: this.root, commonDir: ownFolder }] : []), ...nested];
    const repositories = [...nested, ...(await findPlainRepositories(this.heads, known))];
    return {
      repositories: repositories.sort((a, b) => (a.folder < b.folder ? -1 : 1)),
      claudeFolders: inOrder(this.claudeFolders),
      plugins: inOrder(this.plugins),
      entries: this.entries,
      isCapped: this.isCapped,
      isWalkComplete: this.isWalkComplete,
      failed: this.failed,
    };
  }

  /** Searches a folder without git, because git lists nothing in it. */
  async walk({ path, base, worktree }: NestedLocation): Promise<void> {
    const enters = ({ name }: { name: string }) => !name.startsWith(".") && name !== "node_modules";
    for await (const item of walkFolder(path, { followLinks: true, enters })) {
      if (item.name === ".git") await this.addRepository(dirname(item.path));
      if (item.name === "HEAD") this.heads.push(item.path);
      if (item.kind !== "folder") continue;
      if (item.name === CLAUDE_FOLDER) this.claudeFolders.set(item.path, { path: item.path, base, worktree });
      if (!enters(item)) continue;
      if (this.foldersWalked >= MAX_FOLDERS) {
        this.isWalkComplete = false;
        return;
      }
      this.foldersWalked += 1;
    }
  }

  private async addRepository(folder: string, git?: GitFolders): Promise<void> {
    const folders = git ?? (await resolveGitEntry(folder));
    if (folders) this.repositories.set(folders.commonDir, { ...folders, folder, workTree: folder });
  }

  /** Asks git level by level, because each repository knows only those directly inside it. */
  async listRepositories(top: NestedRepository): Promise<void> {
    const deadline = Date.now() + LISTING_MS;
    const seen = new Set([top.folder]);
    for (let level = [top]; level.length > 0; ) {
      const lists = await mapInParallel(level, GIT_CALLS_AT_ONCE, (repository) =>
        listOne(repository, this.listIndex, deadline),
      );
      const found: (NestedLocation & { isKnown: boolean })[] = [];
      for (const [index, list] of lists.entries()) {
        const repository = level[index];
        if (!repository) continue;
        if ("reason" in list) {
          this.addUnreadable(repository, list.reason);
          if (list.isTimeout || repository === top) return;
          continue;
        }
        for (const path of [...list.paths, ...list.nested]) {
          this.addPath(path, repository);
          if (path.includes("\uFFFD")) this.tellUnread(repository, `the name of ${path} is not UTF-8 text`);
        }
        // Report paths that lead out of another checkout of the same repository. For other repositories,
        // `readNestedRepositories` does this.
        const isWorktree = repository !== top && repository.commonDir === top.commonDir;
        if (isWorktree && list.leadingOut.length > 0) {
          const source = shownPath(join(repository.folder, ".git/index"), this.base);
          this.entries.push(pathsLeadingOut(list.leadingOut, source));
        }
        const gitlinks = new Set(list.gitlinks);
        for (const path of list.nested) {
          found.push({ ...repository, path, isKnown: repository.isKnown && gitlinks.has(path) });
        }
      }
      level = [];
      for (const location of found) {
        const folder = await realpath(location.path).catch(() => null);
        if (folder === null || seen.has(folder)) continue;
        seen.add(folder);
        const git = await resolveGitEntry(folder);
        if (!git) await this.walk(location);
        else if (seen.size > MAX_REPOSITORIES) this.isCapped = true;
        else {
          if (!location.isKnown && git.commonDir !== top.commonDir) await this.addRepository(folder, git);
          level.push(nestedRepository(folder, git, location, top));
        }
      }
    }
  }

  private addPath(path: string, { base, worktree }: NestedRepository): void {
    if (basename(path).toUpperCase() === "HEAD") this.heads.push(path);
    const names = relative(base, path).split(sep);
    for (const [index, name] of names.entries()) {
      if (name.toLowerCase() !== CLAUDE_FOLDER) continue;
      const folder = join(base, ...names.slice(0, index), CLAUDE_FOLDER);
      if (isInside(folder, this.root)) this.claudeFolders.set(folder, { path: folder, base, worktree });
    }
    const folder = dirname(dirname(path));
    const isPlugin = path.toLowerCase() === pluginManifest(folder).toLowerCase();
    if (isPlugin && names.some((name) => name.toLowerCase() === CLAUDE_FOLDER)) {
      this.plugins.set(folder, { path: folder, base, worktree });
    }
  }

  private addUnreadable(repository: NestedRepository, reason: string): void {
    this.repositories.delete(repository.commonDir);
    this.failed = true;
    this.tellUnread(repository, reason);
  }

  private tellUnread({ folder }: NestedRepository, reason: string): void {
    this.entries.push(
      trustEntry({
        group: "claude-settings",
        key: "(unreadable file list)",
        value: folder === this.root ? reason : `In ${shownPath(folder, this.base)}: ${reason}`,
        source: ".",
        when: "Claude may load skills, agents and commands from any subfolder",
      }),
    );
  }
}

/**
 * Describes a nested repository. In another checkout of the same repository, paths are relative to that checkout, so
 * that what the user has allowed here is allowed there, too.
 */
function nestedRepository(
  folder: string,
  git: GitFolders,
  location: NestedLocation & { isKnown: boolean },
  top: NestedRepository,
): NestedRepository {
  const isWorktree = git.commonDir === top.commonDir;
  return {
    ...git,
    folder,
    workTree: folder,
    base: isWorktree ? folder : location.base,
    worktree: isWorktree ? folder : location.worktree,
    isKnown: location.isKnown,
  };
}

type Listed =
  | { paths: string[]; nested: string[]; gitlinks: string[]; leadingOut: readonly string[] }
  | { reason: string; isTimeout: boolean };

async function listOne(
  repository: NestedRepository,
  listIndex: IndexLister,
  deadline: number,
): Promise<Listed> {
  const { folder, gitDir, workTree, base } = repository;
  const irregular = await findIrregularFile(repository, deadline);
  if (irregular) {
    return {
      reason: `${relative(folder, irregular)} is not a regular file, so git was not run`,
      isTimeout: false,
    };
  }
  const gitArgs = repositoryArgs(gitDir, workTree);
  // With an empty index, git lists every nested repository, even if another repository tracks files next to its `.git`.
  const options = { deadline, maxBytes: MAX_INDEX_BYTES, withoutIndex: true };
  // A clone inside a `.claude` folder doesn't know that it is in one, so ask it for its plugins as well.
  const isBelow = relative(base, folder).split(sep).includes(CLAUDE_FOLDER);
  const [files, index, elsewhere] = await Promise.all([
    runScanGit(folder, [...gitArgs, ...LIST_AGENT_FILES, ...(isBelow ? [LIST_PLUGINS] : [])], options),
    listIndex({ folder, gitDir, workTree }),
    // Also search the rest of the repository, because an agent may use git there. Only search tracked files, because
    // searching all of them would take seconds, and a clone brings no others.
    folder === workTree ? null : runScanGit(workTree, [...gitArgs, ...LIST_TRACKED_HEADS], { deadline }),
  ]);
  for (const { code, stderr } of [files, index, ...(elsewhere ? [elsewhere] : [])]) {
    if (code === 0) continue;
    const isTimeout = code === -1;
    const reason = isTimeout
      ? "git did not list the repository and the repositories nested in it within 3 seconds a call (6 in all), " +
        "or could not start"
      : `git exited with code ${code}`;
    return { reason: shortReason(stderr) || reason, isTimeout };
  }
  const names = files.stdout.split("\0").filter(Boolean);
  const heads = elsewhere?.stdout.split("\0").filter(Boolean) ?? [];
  const gitlinks = gitlinkPaths(index.gitlinks);
  const folders = names.filter((name) => name.endsWith("/")).map((name) => name.slice(0, -1));
  const nested = new Set([...folders, ...gitlinks]);
  return {
    paths: [
      ...names.filter((name) => !name.endsWith("/")).map((name) => join(folder, name)),
      ...heads.map((name) => join(workTree, name)),
    ],
    nested: [...nested].map((name) => join(folder, name)),
    gitlinks: gitlinks.map((name) => join(folder, name)),
    leadingOut: index.leadingOut,
  };
}

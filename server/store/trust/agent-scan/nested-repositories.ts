import { dirname, isAbsolute, join } from "node:path";
import { digestOf } from "../../../lib/digest.js";
import { entryExists, isFolder } from "../../../lib/file-there.js";
import { isInside } from "../../../lib/paths-inside.js";
import { ownWorkTree } from "../git-scan/git-config.js";
import { followGitEntry, type GitFolders, isSoundGitFolder, shownGitPath } from "../git-scan/git-folders.js";
import type { IndexLister, ListedIndex } from "../git-scan/list-index.js";
import { scanOtherRepository } from "../git-scan/scan-git-settings.js";
import { NOT_LISTED, pathsLeadingOut, unreadableIndex } from "../git-scan/walk-gitlinks.js";
import { GIT_CALLS_AT_ONCE, mapInParallel } from "../map-in-parallel.js";
import type { FolderTrustEntry } from "../types.js";
import { type AgentFindings, shownPath } from "./findings.js";

/** A repository below the folder that the folder's own repository doesn't include. */
export interface FoundRepository extends GitFolders {
  folder: string;
  /**
   * The folder with the repository's files. Null for a plain folder that git treats as a repository because it contains
   * the same files as a git folder.
   */
  workTree: string | null;
}

const LIMIT_MS = 10_000;

/**
 * Finds what git would run for an agent that uses it in a subfolder with its own repository, because git uses that
 * repository's settings there. The scan of the folder itself covers its own submodules.
 */
export async function readNestedRepositories(
  repositories: readonly FoundRepository[],
  { base, top, listIndex }: { base: string; top: string | null; listIndex: IndexLister },
): Promise<AgentFindings[]> {
  const deadline = Date.now() + LIMIT_MS;
  return mapInParallel(repositories, GIT_CALLS_AT_ONCE, async (repository) => {
    const { folder, gitDir, commonDir, workTree } = repository;
    const shownIn = { commonDir, topLevel: folder };
    const workTrees = workTree ? [workTree, ...(top ? [top] : [])] : [];
    const found = await scanOtherRepository({ gitDir, commonDir, workTree, shownIn, workTrees, deadline }, [
      base,
    ]);
    const index = join(gitDir, "index");
    const files = workTree ?? ownWorkTree(found.settings, commonDir);
    const canWork = !found.failed && (await entryExists(index)) && (await isFolder(files));
    const listed = canWork ? await listIndex({ folder: files, gitDir, workTree: files }) : null;
    const ofIndex = listed ? judgeIndex(listed, shownGitPath(index, commonDir, folder)) : [];
    return {
      entries: [...found.entries, ...ofIndex].map((entry) => nestedEntry(entry, repository, base)),
      watched: found.watched,
    };
  });
}

/**
 * Reports the files outside the repository that its index names. Also reports if git didn't answer in time, because
 * there may be such files. If git can't read the index, it can't do anything in that repository, so that isn't
 * reported.
 */
function judgeIndex({ code, leadingOut }: ListedIndex, source: string): FolderTrustEntry[] {
  if (code === -1) return [unreadableIndex(NOT_LISTED, source)];
  return leadingOut.length > 0 ? [pathsLeadingOut(leadingOut, source)] : [];
}

/**
 * Describes a finding as seen from the scanned folder. Keeps the original entry, so that what the user has allowed in
 * that repository itself also counts here.
 */
function nestedEntry(
  entry: FolderTrustEntry,
  { folder, commonDir, workTree }: FoundRepository,
  base: string,
): FolderTrustEntry {
  const inFolder = workTree ? entry.source : entry.source.replace(/^\.git\//, "");
  const source = isAbsolute(inFolder) ? inFolder : shownPath(join(folder, inFolder), base);
  const id = digestOf([entry.id, source].join("\0"));
  return Object.freeze({ ...entry, id, source, nested: { key: commonDir, entry } });
}

/**
 * Finds the folders that git treats as repositories because of their content. `heads` are the paths of the files called
 * `HEAD`.
 */
export async function findPlainRepositories(
  heads: readonly string[],
  known: readonly Pick<FoundRepository, "folder" | "commonDir">[],
): Promise<FoundRepository[]> {
  const isKnown = (gitDir: string) =>
    known.some(({ folder, commonDir }) => {
      // If a repository's files are inside its git folder, they would all seem to be git's own. So only the git folder
      // itself counts as known.
      const isAround = folder !== commonDir && isInside(folder, commonDir);
      return isAround ? gitDir === commonDir : isInside(gitDir, commonDir);
    });
  const found = await mapInParallel([...new Set(heads)], GIT_CALLS_AT_ONCE, async (head) => {
    const folder = dirname(head);
    const git = await followGitEntry(folder);
    const isNew = git && !isKnown(git.gitDir);
    return isNew && (await isSoundGitFolder(git)) ? { ...git, folder, workTree: null } : [];
  });
  return found.flat();
}

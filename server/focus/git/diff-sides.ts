import { realpath } from "node:fs/promises";
import type { SnapshotSpec } from "../../../common/focus/snapshots.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import { GitInputError } from "../errors.js";
import type { LineEnd } from "../files/read-file.js";
import type { SnapshotEntry } from "../snapshots/snapshot-store.js";
import { askRepo } from "./ask-git.js";
import { resolveBaseBranch } from "./branch-changes.js";
import {
  type FileVersion,
  NO_VERSION,
  readBlobVersion,
  readWorkingVersion,
  snapshotVersion,
} from "./file-versions.js";
import { hasFilter, type IndexState, LINK_MODE, readIndexEntry } from "./index-entry.js";
import { repoLocation, requireRepo } from "./repo-location.js";

export type Comparison = "staged" | "unstaged" | "turn" | "session" | "branch" | "turnAt";

/** The two texts of a file's diff, and what the page needs to edit them. */
export interface DiffSides {
  /** Null if this version doesn't exist. Both texts are null if one version is binary or too large. */
  original: string | null;
  modified: string | null;
  originalExists: boolean;
  modifiedExists: boolean;
  writable: boolean;
  conflicted: boolean;
  indexId: string | null;
  workingHash: string | null;
  indexEol: LineEnd;
  workingEol: LineEnd;
  binary: boolean;
  tooLarge: boolean;
  /** Whether the path is a nested repository. The texts then contain the ids of its commits. */
  isRepository: boolean;
  /**
   * Whether the file already existed when the snapshot was taken, but isn't part of it. Git may have ignored it then,
   * or it was moved here from elsewhere.
   */
  isOlder: boolean;
  /**
   * Whether git has no change that could be staged or discarded. Comparing the texts isn't enough, because file modes
   * and line endings count too.
   */
  isUnchanged: boolean;
}

interface DiffOptions {
  /** The branch to compare with. Defaults to the repository's main branch. */
  base?: string;
  /** The turn to compare with. `ended` says whether there is a snapshot from its end. */
  turn?: { n: number; ended: boolean };
  readSnapshot(spec: SnapshotSpec, path: string): Promise<SnapshotEntry>;
  /** Whether a file that is missing in the snapshot already existed when that was taken. */
  wasThere(spec: SnapshotSpec, path: string): Promise<boolean>;
}

export async function readDiffSides(
  folder: string,
  path: string,
  compare: Comparison,
  options: DiffOptions,
): Promise<DiffSides> {
  const root = await realpath(folder);
  const isOfGit = compare === "staged" || compare === "unstaged" || compare === "branch";
  const [{ entry, conflicted }, working, isFiltered] = await Promise.all([
    indexState(root, path, isOfGit),
    readWorkingVersion(root, path),
    isOfGit && hasFilter(root, path),
  ]);
  const index = entry ? await readBlobVersion(root, `:./${path}`) : NO_VERSION;
  const [original, modified] = await sidesOf(root, path, compare, { index, working, options });
  const shown = [original, modified];
  const binary = shown.some((side) => side.binary);
  const tooLarge = shown.some((side) => side.tooLarge);
  const isText = !binary && !tooLarge;
  const isSound = [original, modified, index, working].every((side) => !side.lossy);
  const isNew =
    (compare === "turn" || compare === "session") &&
    !isThere(original) &&
    isThere(modified) &&
    !modified.isRepository;
  const isLink = entry?.mode === LINK_MODE;
  return {
    original: isText ? original.text : null,
    modified: isText ? modified.text : null,
    originalExists: isThere(original),
    modifiedExists: isThere(modified),
    writable: compare !== "turnAt" && isText && !conflicted && isSound && !isLink && !isFiltered,
    conflicted,
    indexId: entry?.id ?? null,
    workingHash: working.hash ?? null,
    // An empty text has no line endings, so use those of the other version.
    indexEol: (index.text ? index : working).eol,
    workingEol: (working.text ? working : index).eol,
    binary,
    tooLarge,
    isRepository: [original, modified, index, working].some((side) => side.isRepository),
    isOlder: isNew && (await options.wasThere(compare, path)),
    isUnchanged:
      (compare === "staged" || compare === "unstaged") &&
      isThere(original) &&
      isThere(modified) &&
      !(isText && original.text !== modified.text) &&
      !(await hasGitChange(root, path, compare)),
  };
}

async function hasGitChange(root: string, path: string, compare: "staged" | "unstaged"): Promise<boolean> {
  const diff = ["--literal-pathspecs", "diff", "--quiet", "--no-ext-diff", "--no-textconv"];
  // Ignore uncommitted changes in a nested repository, because they can't be staged from here.
  const args = [...diff, "--ignore-submodules=dirty", ...(compare === "staged" ? ["--cached"] : [])];
  return (await askRepo(root, [...args, "--", path], 10_000)).code !== 0;
}

/**
 * Reads the file's entry in git's index. Without `isNeeded`, returns none outside a repository and in folders where the
 * user hasn't allowed git yet, because Focus shows turns in such folders too.
 */
async function indexState(root: string, path: string, isNeeded: boolean): Promise<IndexState> {
  const none = { entry: null, conflicted: false };
  try {
    const location = await (isNeeded ? requireRepo(root) : repoLocation(root));
    return location ? await readIndexEntry(root, path) : none;
  } catch (error) {
    if (!isNeeded && error instanceof FolderNotTrustedError) return none;
    throw error;
  }
}

async function sidesOf(
  root: string,
  path: string,
  compare: Comparison,
  { index, working, options }: { index: FileVersion; working: FileVersion; options: DiffOptions },
): Promise<[FileVersion, FileVersion]> {
  const snapshot = async (spec: SnapshotSpec) => snapshotVersion(await options.readSnapshot(spec, path));
  switch (compare) {
    case "staged":
      return [await readBlobVersion(root, `HEAD:./${path}`), index];
    case "unstaged":
      return [index, working];
    case "branch": {
      const { mergeBase } = await resolveBaseBranch(root, options.base);
      return [mergeBase ? await readBlobVersion(root, `${mergeBase}:./${path}`) : NO_VERSION, working];
    }
    case "turnAt": {
      if (!options.turn) throw new GitInputError("Which turn to compare is missing");
      const { n, ended } = options.turn;
      const after = ended ? await snapshot({ turn: n, at: "end" }) : working;
      return [await snapshot({ turn: n, at: "start" }), after];
    }
    default:
      return [await snapshot(compare), working];
  }
}

function isThere({ text, binary, tooLarge }: FileVersion): boolean {
  return text !== null || binary || tooLarge;
}

import { resolve } from "node:path";
import { isInside } from "../../lib/paths-inside.js";
import { isConflictName } from "./conflict-name.js";

/** Files that are synced for every project, even if they don't exist yet. */
export const CORE_BRAIN_FILES = [
  ".skerrow/voxbury.md",
  ".skerrow/memory.md",
  ".claude/buglog.json",
  ".skerrow/buglog.json",
  "CLAUDE.md",
];

export const BUGLOG_PATHS = [".claude/buglog.json", ".skerrow/buglog.json"];
/** A folder with one file per row, which some teams use instead of a bug log. */
export const BUGLOG_DIR = ".claude/buglog.d";

/** Design documents are sent to the cloud, but never created from there. */
export const DESIGN_DOC_FOLDERS = ["docs/superpowers/specs/", "docs/superpowers/plans/"];

/** Checks whether the memory sync includes a path of the repository. */
export function isSyncedBrainPath(path: string, extraPaths: readonly string[]): boolean {
  const key = withSlashes(path);
  if (isSecretPath(key) || isConflictName(key) || isGeneratedIndexPath(key)) return false;
  // Leave out git's own folder, because git could take a new file there for a branch.
  if (/(?:^|\/)\.git\//i.test(key)) return false;
  return (
    CORE_BRAIN_FILES.includes(key) ||
    lastSegment(key) === "CLAUDE.md" ||
    isPushOnlyBrainPath(key) ||
    isNamedByProject(key, extraPaths)
  );
}

/**
 * Checks whether a file is in the project's list of additional files (`syncExtra`). Such a file is synced wherever it
 * is.
 */
export function isNamedByProject(path: string, extraPaths: readonly string[]): boolean {
  return extraPaths.some((extra) => withSlashes(extra) === withSlashes(path));
}

/**
 * Checks whether a file is a CLAUDE.md that isn't in the project's list of additional files. The sync is careful with
 * such a file, because agents follow it wherever it is, and many libraries have one.
 */
export function areInstructions(path: string, extraPaths: readonly string[]): boolean {
  return lastSegment(withSlashes(path)) === "CLAUDE.md" && !isNamedByProject(path, extraPaths);
}

/** Checks whether a file contains keys or settings of one machine. No copy of it may leave that machine. */
export function isSecretPath(path: string): boolean {
  const key = withSlashes(path);
  return (
    /^(?:settings\.local\..*|\.mcp\.json|\.env(?:\..*)?)$/s.test(lastSegment(key)) ||
    key === ".superpowers" ||
    key.startsWith(".superpowers/")
  );
}

/** Checks whether a file is an index that each machine writes for itself. */
export function isGeneratedIndexPath(path: string): boolean {
  return /^\.skerrow\/anatomy(?:\.conflict\..*)?\.md$/s.test(withSlashes(path));
}

export function isPushOnlyBrainPath(path: string): boolean {
  const key = withSlashes(path);
  return key.endsWith(".md") && DESIGN_DOC_FOLDERS.some((folder) => key.startsWith(folder));
}

export function isBugLogPath(path: string): boolean {
  return BUGLOG_PATHS.some((end) => withSlashes(path).endsWith(end));
}

/** Checks whether the memory sync may create a file in a workspace if only the cloud has it. */
export function mayMaterializeRemoteOnly(
  key: string,
  { skerrowDirExists, buglogDirExists }: { skerrowDirExists: boolean; buglogDirExists: boolean },
): boolean {
  if (isPushOnlyBrainPath(key) || key === ".claude/buglog.json") return false;
  if (key === ".skerrow/buglog.json" && buglogDirExists) return false;
  return skerrowDirExists || !key.startsWith(".skerrow/");
}

const WINDOWS_DEVICE = /^(?:con|prn|aux|nul|com[\d¹²³]|lpt[\d¹²³]|conin\$|conout\$)(?:\..*)?$/is;

/** Checks whether a key from the cloud is a valid path inside the repository, on any operating system. */
export function isRepoContainedKey(repoPath: string, key: string): boolean {
  const path = withSlashes(key);
  if (path.startsWith("/") || path.includes(":")) return false;
  const segments = path.split("/");
  if (segments.some((segment) => /[. ]$/.test(segment) || WINDOWS_DEVICE.test(segment))) return false;
  const repo = resolve(repoPath);
  const target = resolve(repo, path);
  return target !== repo && isInside(target, repo);
}

function withSlashes(path: string): string {
  return path.replaceAll("\\", "/");
}

function lastSegment(path: string): string {
  return path.slice(path.lastIndexOf("/") + 1);
}

import { resolve } from "node:path";
import { isInside } from "../../lib/paths-inside.js";
import { isConflictName } from "./conflict-name.js";

/** Synced for every project, whether they exist or not. */
export const CORE_BRAIN_FILES = [
  ".skerrow/voxbury.md",
  ".skerrow/memory.md",
  ".claude/buglog.json",
  ".skerrow/buglog.json",
  "CLAUDE.md",
];

export const BUGLOG_PATHS = [".claude/buglog.json", ".skerrow/buglog.json"];
/** Where a team keeps a file for each row instead. */
export const BUGLOG_DIR = ".claude/buglog.d";

/** Design documents go up to the cloud and are never created from there. */
export const DESIGN_DOC_FOLDERS = ["docs/superpowers/specs/", "docs/superpowers/plans/"];

/** Whether the brain sync carries a path of the repository. */
export function isSyncedBrainPath(path: string, extraPaths: readonly string[]): boolean {
  const key = withSlashes(path);
  if (isSecretPath(key) || isConflictName(key) || isGeneratedIndexPath(key)) return false;
  // Among git's own files a new one can pass for a branch.
  if (/(?:^|\/)\.git\//i.test(key)) return false;
  return (
    CORE_BRAIN_FILES.includes(key) ||
    lastSegment(key) === "CLAUDE.md" ||
    isPushOnlyBrainPath(key) ||
    isNamedByProject(key, extraPaths)
  );
}

/** Whether a project lists the file itself. Such a one is meant wherever it lies. */
export function isNamedByProject(path: string, extraPaths: readonly string[]): boolean {
  return extraPaths.some((extra) => withSlashes(extra) === withSlashes(path));
}

/** Whether agents follow a file wherever it lies, and the project hasn't listed it. Many libraries have one. */
export function areInstructions(path: string, extraPaths: readonly string[]): boolean {
  return lastSegment(withSlashes(path)) === "CLAUDE.md" && !isNamedByProject(path, extraPaths);
}

/** Settings of one machine and files that hold keys: no copy of them leaves it. */
export function isSecretPath(path: string): boolean {
  const key = withSlashes(path);
  return (
    /^(?:settings\.local\..*|\.mcp\.json|\.env(?:\..*)?)$/s.test(lastSegment(key)) ||
    key === ".superpowers" ||
    key.startsWith(".superpowers/")
  );
}

/** An index that each machine writes for itself. */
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

/** Whether a file that only the cloud has may be made in a workspace. */
export function mayMaterializeRemoteOnly(
  key: string,
  { skerrowDirExists, buglogDirExists }: { skerrowDirExists: boolean; buglogDirExists: boolean },
): boolean {
  if (isPushOnlyBrainPath(key) || key === ".claude/buglog.json") return false;
  if (key === ".skerrow/buglog.json" && buglogDirExists) return false;
  return skerrowDirExists || !key.startsWith(".skerrow/");
}

const WINDOWS_DEVICE = /^(?:con|prn|aux|nul|com[\d¹²³]|lpt[\d¹²³]|conin\$|conout\$)(?:\..*)?$/is;

/** Whether a key from the cloud names a file in the repository, on whatever system its members work. */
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

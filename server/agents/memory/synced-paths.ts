/** Synced for every project, whether they exist or not. */
export const CORE_BRAIN_FILES = [
  ".skerrow/voxbury.md",
  ".skerrow/memory.md",
  ".claude/buglog.json",
  ".skerrow/buglog.json",
  "CLAUDE.md",
];

/** Design documents go up to the cloud and are never created from there. */
const DESIGN_DOC_FOLDERS = ["docs/superpowers/specs/", "docs/superpowers/plans/"];

/** Whether the brain sync carries a path of the repository. */
export function isSyncedBrainPath(path: string, extraPaths: readonly string[]): boolean {
  const key = withSlashes(path);
  if (isSecretPath(key) || lastSegment(key).includes(".conflict.") || isGeneratedIndexPath(key)) return false;
  return (
    CORE_BRAIN_FILES.includes(key) ||
    lastSegment(key) === "CLAUDE.md" ||
    isPushOnlyBrainPath(key) ||
    extraPaths.some((extra) => withSlashes(extra) === key)
  );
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

function withSlashes(path: string): string {
  return path.replaceAll("\\", "/");
}

function lastSegment(path: string): string {
  return path.slice(path.lastIndexOf("/") + 1);
}

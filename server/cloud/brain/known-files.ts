import type { FileSignature } from "../../lib/atomic-write.js";

const WORKSPACES_KEPT = 50;

/**
 * The signatures of files that were equal to their base, by workspace and key. While a file's signature stays the same,
 * it isn't read again.
 */
const workspaces = new Map<string, Map<string, FileSignature>>();

export function knownFilesOf(workspace: string): Map<string, FileSignature> {
  const known = workspaces.get(workspace) ?? new Map<string, FileSignature>();
  // Moves the workspace to the end, because the first one is removed when there are too many.
  workspaces.delete(workspace);
  workspaces.set(workspace, known);
  const [oldest = ""] = workspaces.keys();
  if (workspaces.size > WORKSPACES_KEPT) workspaces.delete(oldest);
  return known;
}

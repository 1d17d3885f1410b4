import type { FileSignature } from "../../lib/atomic-write.js";

const WORKSPACES_KEPT = 50;

/**
 * The signatures of memory files that were the same as in the team cloud, by workspace and the file's key. Such a file
 * isn't read again until it changes, here or in the cloud.
 */
const workspaces = new Map<string, Map<string, FileSignature>>();

export function knownFilesOf(workspace: string): Map<string, FileSignature> {
  const known = workspaces.get(workspace) ?? new Map<string, FileSignature>();
  // Move the workspace to the end, because the first one is removed when there are too many.
  workspaces.delete(workspace);
  workspaces.set(workspace, known);
  const [oldest = ""] = workspaces.keys();
  if (workspaces.size > WORKSPACES_KEPT) workspaces.delete(oldest);
  return known;
}

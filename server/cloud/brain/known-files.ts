import type { FileSignature } from "../../lib/atomic-write.js";

const WORKSPACES_KEPT = 50;

/** By workspace and key, how a file looked when it was found to equal its base. It need not be read again. */
const workspaces = new Map<string, Map<string, FileSignature>>();

export function knownFilesOf(workspace: string): Map<string, FileSignature> {
  const known = workspaces.get(workspace) ?? new Map<string, FileSignature>();
  // The last one to be used is the last one to go.
  workspaces.delete(workspace);
  workspaces.set(workspace, known);
  const [oldest = ""] = workspaces.keys();
  if (workspaces.size > WORKSPACES_KEPT) workspaces.delete(oldest);
  return known;
}

import { realpath } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { errorCode } from "../../lib/file-error.js";
import { isInside } from "../../lib/paths-inside.js";
import { PinnedFileError, type PinnedFileProblem, readPinnedFile } from "../../lib/pinned-file.js";
import { RpcError, type RpcErrorCode } from "../../lib/rpc-error.js";

/**
 * Returns the absolute path of a file in a workspace. Throws if it is outside. The caller must check links when it
 * opens the file.
 */
export function guardWorkspacePath(workspace: string, path: string): string {
  const full = resolve(path);
  if (!isInside(full, resolve(workspace))) throw new RpcError("FORBIDDEN", "Path outside workspace");
  return full;
}

/**
 * Reads a file that an agent left in a workspace. Refuses links, because the file or a folder above it could lead
 * anywhere. A relative path starts at the workspace.
 */
export async function readRunFile(
  workspace: string,
  path: string,
  maxBytes: number,
  destination?: string,
): Promise<Buffer> {
  const full = guardWorkspacePath(workspace, resolve(workspace, path));
  const outcome = destination ? `saved to ${destination}` : "delivered";
  const refuse = (code: RpcErrorCode, sentence: string) => new RpcError(code, sentence);
  const linked = refuse("FORBIDDEN", `Links can't be ${outcome}.`);
  const refusals: Record<PinnedFileProblem, RpcError> = {
    link: linked,
    "named-twice": linked,
    "no-file": refuse("BAD_REQUEST", "That isn't a file."),
    "too-large": refuse(
      "BAD_REQUEST",
      `That file is too large to ${destination ? `save to ${destination}` : "be delivered"}.`,
    ),
    changed: refuse("BAD_REQUEST", "That file couldn't be read."),
  };
  try {
    const [top, folder] = await Promise.all([realpath(workspace), realpath(dirname(full))]);
    if (!isInside(folder, top)) throw linked;
    // Use the folder's real path. Otherwise somebody could replace a folder above it with a link before we read the
    // file.
    return await readPinnedFile(join(folder, basename(full)), maxBytes, { isAlone: true });
  } catch (error) {
    if (error instanceof RpcError) throw error;
    if (error instanceof PinnedFileError) throw refusals[error.problem];
    const isGone = ["ENOENT", "ENOTDIR"].includes(errorCode(error) ?? "");
    throw isGone
      ? refuse("NOT_FOUND", "That file isn't there anymore.")
      : refuse("BAD_REQUEST", "That file couldn't be read.");
  }
}

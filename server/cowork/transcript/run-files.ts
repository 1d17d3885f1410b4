import { realpath } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { errorCode } from "../../lib/file-error.js";
import { isInside } from "../../lib/paths-inside.js";
import { PinnedFileError, type PinnedFileProblem, readPinnedFile } from "../../lib/pinned-file.js";
import { RpcError, type RpcErrorCode } from "../../lib/rpc-error.js";

/** Gives a path of a workspace in its full form. Where links lead is for the one who opens it to see. */
export function guardWorkspacePath(workspace: string, path: string): string {
  const full = resolve(path);
  if (!isInside(full, resolve(workspace))) throw new RpcError("FORBIDDEN", "Path outside workspace");
  return full;
}

/**
 * Reads a file that an agent left in a workspace: its name or a folder above it may be a link to anywhere. A relative
 * path begins at the workspace.
 */
export async function readRunFile(
  workspace: string,
  path: string,
  maxBytes: number,
  destination?: string,
): Promise<Buffer> {
  const full = guardWorkspacePath(workspace, resolve(workspace, path));
  const place = destination ? `saved to ${destination}` : "delivered";
  const refuse = (code: RpcErrorCode, sentence: string) => new RpcError(code, sentence);
  const linked = refuse("FORBIDDEN", `Links can't be ${place}.`);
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
    // By the folder's real name, so that no link above it can be exchanged in between.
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

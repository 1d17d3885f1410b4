/*
 * Reports whether a folder's settings are approved and records an approval. Both procedures first
 * check that the folder exists.
 */
import { stat } from "node:fs/promises";
import { isAbsolute } from "node:path";
import { RpcError } from "../../lib/rpc-error.js";
import { approveFolder, folderTrustState } from "./folder-trust.js";
import { StaleFingerprintError } from "./trust-errors.js";
import type { FolderTrustStatus } from "./types.js";

export async function folderStatus({ folder }: { folder: string }): Promise<FolderTrustStatus> {
  await assertFolder(folder);
  return folderTrustState(folder);
}

export async function allowFolder(input: {
  folder: string;
  fingerprint: string;
}): Promise<FolderTrustStatus> {
  await assertFolder(input.folder);
  try {
    return await approveFolder(input.folder, input.fingerprint);
  } catch (error) {
    // The fingerprint no longer matched, so the caller gets a conflict. Other errors pass on
    // unchanged.
    if (error instanceof StaleFingerprintError) throw new RpcError("CONFLICT", error.message);
    throw error;
  }
}

async function assertFolder(folder: string): Promise<void> {
  if (!isAbsolute(folder)) throw new RpcError("BAD_REQUEST", `Not an absolute path: ${folder}`);
  // `stat` follows links, so a link to a folder passes. If `stat` fails for whatever reason, the
  // folder counts as missing.
  const isFolder = (await stat(folder).catch(() => null))?.isDirectory() ?? false;
  if (!isFolder) throw new RpcError("BAD_REQUEST", `No such folder: ${folder}`);
}

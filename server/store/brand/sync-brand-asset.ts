import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { replaceFile } from "../../lib/atomic-write.js";
import { isMissing } from "../../lib/file-error.js";
import { ensureDir } from "../json-file.js";

/**
 * Returns the path of the marker next to a file. The marker contains the id of the organization that the file belongs
 * to, so that another organization's file isn't used.
 */
const markerOf = (path: string) => `${path}.org`;

/**
 * Stores an organization's file. If `bytes` is null because it couldn't be fetched, an earlier file of the same
 * organization stays in use. The order of the writes keeps the marker from ever naming the wrong organization, even
 * after a crash.
 */
export async function syncBrandAsset(
  path: string,
  bytes: Uint8Array | null,
  orgId: string,
): Promise<{ usable: boolean; changed: boolean }> {
  const marker = markerOf(path);
  const owner = (await readIfThere(marker))?.toString("utf8") ?? "";
  const current = await readIfThere(path);
  if (!bytes) return { usable: current !== null && owner === orgId, changed: false };
  const isNew = !current?.equals(bytes);
  if (isNew) {
    if (owner && owner !== orgId) await writeFileAtomic(marker, "");
    await writeFileAtomic(path, bytes);
  }
  if (owner !== orgId) await writeFileAtomic(marker, orgId);
  return { usable: true, changed: isNew || owner !== orgId };
}

async function writeFileAtomic(path: string, content: string | Uint8Array): Promise<void> {
  await ensureDir(dirname(path));
  await replaceFile(path, content, { temporary: temporaryBeside(path) });
}

/** Returns a unique name for a temporary file next to `path`. */
export function temporaryBeside(path: string): string {
  return `${path}.${process.pid}.${randomUUID()}.tmp`;
}

/** Reads a file. Null if it doesn't exist. Throws for every other error. */
export async function readIfThere(path: string): Promise<Buffer | null> {
  try {
    return await readFile(path);
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

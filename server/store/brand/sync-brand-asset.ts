import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { replaceFile } from "../../lib/atomic-write.js";
import { isMissing } from "../../lib/file-error.js";
import { ensureDir } from "../json-file.js";

/** Holds the id of the organization whose file lies beside it. Readers trust no file of another one. */
const markerOf = (path: string) => `${path}.org`;

/**
 * Puts an organization's file in its place; null for one that could not be had, which leaves an earlier one of the same
 * organization in use. A file and its marker never say together what isn't true, wherever this is cut off.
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

/** No file of anybody else has this name. */
export function temporaryBeside(path: string): string {
  return `${path}.${process.pid}.${randomUUID()}.tmp`;
}

/** Null only for a file that isn't there. */
export async function readIfThere(path: string): Promise<Buffer | null> {
  try {
    return await readFile(path);
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

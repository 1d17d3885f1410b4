import { createHash } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { listPublishableFiles } from "../publish/design-files.js";
import type { StudioExport } from "./studio-exports.js";

/**
 * Recorded instead of a checksum if the design was changed between its export and the publish. Differs from every
 * checksum, so the design always counts as changed.
 */
const CHANGED = "changed";

/** Returns a checksum of a design's pages, styles and scripts; null if it has none. */
async function sumOfDesign(dir: string): Promise<string | null> {
  const files = dir ? await textsOf(dir) : [];
  if (files.length === 0) return null;
  const sum = createHash("sha256");
  for (const file of files) sum.update(`${file}\0`).update(await readFile(join(dir, file)));
  return sum.digest("hex");
}

async function textsOf(dir: string): Promise<string[]> {
  const { files } = await listPublishableFiles(dir);
  return files.filter((file) => /\.(html?|css|m?js)$/i.test(file));
}

/**
 * Returns a checksum of the design from which an export was made. It is recorded when the export is published, because
 * file times are useless later: in a new clone, all files are from that day.
 */
export async function designSumOf({ dir, manifest }: StudioExport): Promise<string | undefined> {
  const { designDir } = manifest;
  const sum = await sumOfDesign(designDir);
  if (!sum) return undefined;
  const exported = await stat(`${dir}.json`);
  for (const file of await textsOf(designDir))
    if ((await stat(join(designDir, file))).mtimeMs > exported.mtimeMs) return CHANGED;
  return sum;
}

/** Whether a design has been changed since it was exported. False if that is unknown. */
export async function hasDesignChanged(designDir: string, exportedSum: string | undefined): Promise<boolean> {
  const sum = exportedSum === undefined ? null : await sumOfDesign(designDir);
  return sum !== null && sum !== exportedSum;
}

/** Returns when an export was made. The name of its folder ends with that time. */
export function exportTime(dir: string): string {
  const [, day, hour, minute, second] =
    /(\d{4}-\d\d-\d\d)T(\d\d)-(\d\d)-(\d\d)-\d{3}Z$/.exec(basename(dir)) ?? [];
  return `${day}T${hour}:${minute}:${second}Z`;
}

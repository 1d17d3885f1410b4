import { createHash } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { listPublishableFiles } from "../publish/design-files.js";
import type { StudioExport } from "./studio-exports.js";

/** Fits no design. */
const CHANGED = "changed";

/** A sum over a design's pages, styles and scripts; null where it has none. */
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
 * What the design of an export looked like. Noted when the export is published, since times alone say nothing later: a new
 * clone gives all files that of today.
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

/** Whether somebody has gone on with a design since it was exported. False where nobody can tell. */
export async function hasDesignChanged(designDir: string, exportedSum: string | undefined): Promise<boolean> {
  const sum = exportedSum === undefined ? null : await sumOfDesign(designDir);
  return sum !== null && sum !== exportedSum;
}

/** The folder of an export is called after its design and the moment. */
export function exportTime(dir: string): string {
  const [, day, hour, minute, second] =
    /(\d{4}-\d\d-\d\d)T(\d\d)-(\d\d)-(\d\d)-\d{3}Z$/.exec(basename(dir)) ?? [];
  return `${day}T${hour}:${minute}:${second}Z`;
}

import { stat } from "node:fs/promises";
import { digestOf } from "../../../lib/digest.js";
import { FILES_AT_ONCE, mapInParallel } from "../map-in-parallel.js";
import { type WalkItem, walkFolder } from "./walk-folder.js";

const MAX_NAMES = 20_000;

/**
 * Shown for a folder that the scan couldn't read completely. Such a finding must be new at each check, because the
 * unread part may have changed.
 */
export const CHANGING_NOTE =
  "This entry changes on every check, so allowing it does not carry over, and Claude does not start here until " +
  "the scan can read all of it.";

/** Returns a different text for each scan. */
export function uniqueMark(): string {
  return `scanned at ${new Date().toISOString()} (${process.hrtime.bigint()})`;
}

export interface ListingDigest {
  digest: string;
  /** False if the folder contains too many files. The digest then differs each time. */
  isComplete: boolean;
}

/**
 * Returns a digest of the names, sizes and times of everything below a folder, because reading all files would take too
 * long.
 */
export async function digestListing(folder: string): Promise<ListingDigest> {
  const items: WalkItem[] = [];
  let isComplete = true;
  for await (const item of walkFolder(folder, { enters: ({ name }) => name !== ".git" })) {
    if (items.length >= MAX_NAMES) {
      isComplete = false;
      break;
    }
    items.push(item);
  }
  const lines = await mapInParallel(items, FILES_AT_ONCE, describe);
  if (!isComplete) lines.push(uniqueMark());
  return { digest: digestOf(lines.join("\n")), isComplete };
}

async function describe({ path, relative, name }: WalkItem): Promise<string> {
  if (name === ".git") return `${relative}\0git`;
  const stats = await stat(path).catch(() => null);
  return stats ? `${relative}\0${stats.size}\0${stats.mtimeMs}` : `${relative}\0missing`;
}

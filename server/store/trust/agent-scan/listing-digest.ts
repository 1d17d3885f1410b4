import { stat } from "node:fs/promises";
import { digestOf } from "../../../lib/digest.js";
import { FILES_AT_ONCE, mapSideBySide } from "../side-by-side.js";
import { type WalkItem, walkFolder } from "./walk-folder.js";

const MAX_NAMES = 20_000;

/** For what a scan could not read to its end: such a finding has to be new on every check. */
export const CHANGING_NOTE =
  "This entry changes on every check, so allowing it does not carry over, and Claude does not start here until " +
  "the scan can read all of it.";

/** No two scans give the same one. */
export function uniqueMark(): string {
  return `scanned at ${new Date().toISOString()} (${process.hrtime.bigint()})`;
}

export interface ListingDigest {
  digest: string;
  /** False when the folder holds too many names; the digest is then another one each time. */
  isComplete: boolean;
}

/** Stands for the names, sizes and times of everything below a folder, where reading it all would be too much. */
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
  const lines = await mapSideBySide(items, FILES_AT_ONCE, describe);
  if (!isComplete) lines.push(uniqueMark());
  return { digest: digestOf(lines.join("\n")), isComplete };
}

async function describe({ path, relative, name }: WalkItem): Promise<string> {
  if (name === ".git") return `${relative}\0git`;
  const stats = await stat(path).catch(() => null);
  return stats ? `${relative}\0${stats.size}\0${stats.mtimeMs}` : `${relative}\0missing`;
}

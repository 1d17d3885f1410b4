/*
 * Picks the main result from a run's output folder and returns its bytes as base64 with a content
 * type, or a sentence that says why there is none. A path is chosen first, then checked for a
 * known content type, and only then read. Known problems with the file become sentences, while
 * other errors reach the caller.
 */
import type { Dirent } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";
import { RESULT_FILE_MAX_BYTES, resultContentType } from "../../../../common/cowork/chip-package.js";
import { PinnedFileError, type PinnedFileProblem, readPinnedFile } from "../../../lib/pinned-file.js";

export interface ProducedFile {
  contentType: string;
  base64: string;
}

export type ProducedResult = { file: ProducedFile } | { reason: string };

const NO_RESULT = "The run finished without a result in output/.";

/** Returns the one file in a run's `output` folder that shows its result best, or the reason why there is none. */
export async function readResultFile(output: string): Promise<ProducedResult> {
  const folder = await lstat(output).catch(() => null);
  if (!folder?.isDirectory()) return { reason: NO_RESULT };
  const path = await chooseResult(output);
  const contentType = path && resultContentType(path);
  return contentType ? readChosen(join(output, path), contentType) : { reason: NO_RESULT };
}

async function chooseResult(output: string): Promise<string | undefined> {
  // HTML wins over Markdown if both exist. Because lstat doesn't follow links, a link with one of
  // these names is still chosen, so reading reports it instead of another file taking its place.
  for (const name of ["result.html", "result.md"]) {
    if (await lstat(join(output, name)).catch(() => null)) return name;
  }
  // Sorted because readdir promises no order. Of notes.md and b/chart.md, b/chart.md is always the
  // one chosen.
  const files = (await filesBelow(output)).sort();
  return files.find(resultContentType);
}

async function filesBelow(folder: string, prefix = ""): Promise<string[]> {
  const entries: Dirent[] = await readdir(join(folder, prefix), { withFileTypes: true }).catch(() => []);
  const found = await Promise.all(
    entries.map(async (entry) => {
      const path = `${prefix}${entry.name}`;
      // A link to a folder isn't a directory here, so the search doesn't follow it out of the
      // output folder or round in circles.
      return entry.isDirectory() ? filesBelow(folder, `${path}/`) : [path];
    }),
  );
  return found.flat();
}

const REASONS: Record<PinnedFileProblem, string> = {
  link: "The result file is a link, so it wasn't read.",
  "no-file": "The result isn't an ordinary file.",
  "named-twice": "The result isn't an ordinary file.",
  "too-large": "The result file is over 10 MB.",
  changed: "The result file changed while it was read.",
};

async function readChosen(path: string, contentType: string): Promise<ProducedResult> {
  try {
    const bytes = await readPinnedFile(path, RESULT_FILE_MAX_BYTES, { listed: await lstat(path) });
    if (bytes.length === 0) return { reason: "The result file is empty." };
    return { file: { contentType, base64: bytes.toString("base64") } };
  } catch (error) {
    if (error instanceof PinnedFileError) return { reason: REASONS[error.problem] };
    throw error;
  }
}

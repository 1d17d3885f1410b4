/*
 * Finds matches by reading the workspace files in this process and running the regex over their
 * bytes in a worker. The paths come from one listing, are narrowed by the include and exclude
 * globs, and are then taken in steps of 64. Each step is read in parallel, packed into groups of
 * limited size and sent to the worker one group at a time, so matches reach the collector in
 * listing order. A result of true means that the search was cut short or the listing was
 * truncated.
 */
import { FILES_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";
import { readRegular } from "../files/read-file.js";
import { resolveInWorkspace } from "../files/workspace-path.js";
import { LIST_ALL_CAP, listAllFiles } from "../lists/all-files.js";
import { walkFiles } from "../watch/walk-files.js";
import type { SearchCollector } from "./collector.js";
import { globToRegex } from "./globs.js";
import { MatchWorker } from "./match-worker.js";
import { buildSearchRegex } from "./search-regex.js";
import { SEARCH_TIME_LIMIT_MS, type SearchJob, WALK_FILE_MAX_BYTES } from "./types.js";

const FILES_PER_STEP = 64;
const BYTES_PER_STEP = 4 * 1024 * 1024;

/** Searches the files without an external program. Returns whether there may be more matches than were found. */
export async function searchByWalking(job: SearchJob, collector: SearchCollector): Promise<boolean> {
  const regex = buildSearchRegex(job.options);
  const limit = AbortSignal.timeout(SEARCH_TIME_LIMIT_MS);
  // The clock starts before the files are listed, so listing and reading use up part of the time
  // limit too.
  const signal = job.signal ? AbortSignal.any([job.signal, limit]) : limit;
  const list = await (job.isGit ? listAllFiles(job.realRoot) : walkFiles(job.realRoot, LIST_ALL_CAP));
  const paths = chosenOf(job, list.paths);
  const worker = new MatchWorker(regex);
  try {
    for (let from = 0; from < paths.length && !collector.full; from += FILES_PER_STEP) {
      const step = paths.slice(from, from + FILES_PER_STEP);
      const texts = await mapInParallel(step, FILES_AT_ONCE, (path) => textOf(job.realRoot, path));
      for (const group of grouped(step, texts)) {
        const found = await worker.match(
          group.map(({ bytes }) => bytes),
          collector.wanted,
          signal,
        );
        // Without a result the search stops here and reports that more matches may exist; matches
        // from earlier groups stay in the collector.
        if (!found) return true;
        found.forEach((matches, index) => {
          for (const match of matches) collector.add(group[index]?.path ?? "", match);
        });
      }
    }
    return list.truncated;
  } finally {
    // Runs on the early return and on errors too, so the worker doesn't outlive the search.
    await worker.close();
  }
}

function chosenOf({ include, exclude }: SearchJob, paths: readonly string[]): string[] {
  const [wanted, unwanted] = [include, exclude].map((globs) => globs.map(globToRegex));
  const fits = (globs: readonly RegExp[] | undefined, path: string) => globs?.some((glob) => glob.test(path));
  // An empty include list admits every path, and an exclude glob wins over an include glob.
  return paths.filter((path) => (include.length === 0 || fits(wanted, path)) && !fits(unwanted, path));
}

/** Returns a file's content. Null if the file can't be read, is too large or is outside the working folder. */
async function textOf(realRoot: string, path: string): Promise<Buffer | null> {
  try {
    const { abs } = await resolveInWorkspace(realRoot, path);
    const read = await readRegular(abs);
    return "bytes" in read && read.bytes.length <= WALK_FILE_MAX_BYTES ? read.bytes : null;
  } catch {
    return null;
  }
}

/** Groups the texts into steps that keep the worker busy only briefly. */
function grouped(paths: readonly string[], texts: readonly (Buffer | null)[]) {
  const groups: { path: string; bytes: Buffer }[][] = [];
  // Starting at infinity makes the first readable text open a group, even if it is empty.
  let size = Number.POSITIVE_INFINITY;
  texts.forEach((bytes, index) => {
    if (!bytes) return;
    // With texts of 3, 2 and 1 MiB, 3 + 2 exceeds 4, so the second opens a new group and the third
    // joins it.
    if (size + bytes.length > BYTES_PER_STEP) {
      groups.push([]);
      size = 0;
    }
    size += bytes.length;
    groups.at(-1)?.push({ path: paths[index] ?? "", bytes });
  });
  return groups;
}

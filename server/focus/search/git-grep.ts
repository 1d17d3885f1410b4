/*
 * Runs `git grep` for a literal query and turns its output into collected matches. Git only finds
 * the lines; the positions to mark come from running the query again as a JavaScript regular
 * expression on each line. The output passes through FoundLines, which cuts it into lines and
 * aborts git through its signal once the collector is full.
 */
import { HEAVY_FOLDER_NAMES } from "../../../common/focus/snapshots.js";
import { gitRead } from "../../agents/git/run-git.js";
import { SearchQueryError } from "../errors.js";
import { markedLine, type SearchCollector } from "./collector.js";
import { FoundLines } from "./found-lines.js";
import { expandBraces } from "./globs.js";
import { buildSearchRegex } from "./search-regex.js";
import { SEARCH_OUTPUT_CAP_BYTES, SEARCH_TIME_LIMIT_MS, type SearchJob } from "./types.js";

/** Options that override the user's settings for `git grep`. */
const PLAIN = ["--no-recurse-submodules", "--no-column", "--no-full-name", "--no-color"];

/** Searches with `git grep`. Returns whether there may be more matches than were found. */
export async function searchWithGit(job: SearchJob, collector: SearchCollector): Promise<boolean> {
  const { query, caseSensitive, wholeWord } = job.options;
  const skipped = [
    ...job.exclude.flatMap(expandBraces),
    ...(job.isGit ? [] : HEAVY_FOLDER_NAMES.map((name) => `**/${name}/**`)),
  ];
  // `-F` keeps the query literal, and `-e` lets it start with a dash.
  const args = [
    ...["grep", "-n", "-I", "--null", ...PLAIN, job.isGit ? "--untracked" : "--no-index"],
    ...(caseSensitive ? [] : ["-i"]),
    ...(wholeWord ? ["-w"] : []),
    ...["-F", "-e", query, "--"],
    ...job.include.flatMap(expandBraces).map((glob) => `:(glob)${glob}`),
    ...skipped.map((glob) => `:(exclude,glob)${glob}`),
  ];
  const regex = buildSearchRegex(job.options);
  const lines = new FoundLines(job.signal, collector, (line) => {
    // With `--null`, a NUL follows the path and the number, so colons in a path can't confuse the
    // split. Text that has NULs itself is joined again.
    const [path, number, ...text] = line.split("\0");
    if (path === undefined || number === undefined || text.length === 0) return;
    collector.add(path, markedLine(Number(number), text.join("\0").replace(/\r$/, ""), regex));
  });
  const { code, stderr, timedOut, truncated } = await gitRead(job.realRoot, args, {
    timeoutMs: SEARCH_TIME_LIMIT_MS,
    maxBytes: SEARCH_OUTPUT_CAP_BYTES,
    signal: lines.signal,
    take: lines.take,
  });
  // Exit code 1 only means that nothing matched.
  if (code > 1) throw new SearchQueryError(stderr.trim() || "Search failed");
  return timedOut || truncated;
}

import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { HEAVY_FOLDER_NAMES } from "../../../common/focus/snapshots.js";
import { isObject, parseJson } from "../../../common/json.js";
import { runProcess } from "../../lib/process/run-process.js";
import { SearchQueryError } from "../errors.js";
import type { SearchCollector } from "./collector.js";
import { FoundLines } from "./found-lines.js";
import { expandBraces, globToRegex } from "./globs.js";
import {
  MATCH_TEXT_MAX,
  SEARCH_OUTPUT_CAP_BYTES,
  SEARCH_TIME_LIMIT_MS,
  type SearchJob,
  type SearchMatch,
} from "./types.js";

let isThere: Promise<boolean> | undefined;

/** Whether ripgrep is installed. Checks this only once, so the server must restart to notice a new installation. */
export function ripgrepAvailable(): Promise<boolean> {
  isThere ??= runProcess("rg", ["--version"], { timeoutMs: 5_000 }).then(({ code }) => code === 0);
  return isThere;
}

/** Searches with ripgrep. Returns whether there may be more matches than were found. */
export async function searchWithRipgrep(job: SearchJob, collector: SearchCollector): Promise<boolean> {
  const folder = job.include.length > 0 ? await mkdtemp(join(tmpdir(), "plenara-search-")) : null;
  try {
    const only = folder && join(folder, "include");
    // Pass the includes as an ignore file. As `--glob` options, they would also include files that the repository
    // ignores.
    if (only) await writeFile(only, ["*", "!*/", ...job.include.map((glob) => `!${glob}`), ""].join("\n"));
    return await run(job, collector, only ? ["--ignore-file", only] : []);
  } finally {
    if (folder) await rm(folder, { recursive: true, force: true });
  }
}

async function run(job: SearchJob, collector: SearchCollector, only: readonly string[]): Promise<boolean> {
  const { query, caseSensitive, wholeWord, regex } = job.options;
  const skipped = [".git", ...job.exclude, ...(job.isGit ? [] : HEAVY_FOLDER_NAMES)];
  const args = [
    ...["--json", "--hidden", "--no-messages", "--no-config"],
    // Don't apply the rules of an outer repository, because it may ignore the whole folder. The folder's own rules
    // still apply.
    ...(job.isGit ? [] : ["--no-ignore-parent"]),
    ...skipped.flatMap((glob) => ["--glob", `!${glob}`]),
    ...only,
    caseSensitive ? "--case-sensitive" : "--ignore-case",
    ...(wholeWord ? ["--word-regexp"] : []),
    ...(regex ? [] : ["--fixed-strings"]),
    ...["-e", query, "--", "."],
  ];
  // If an include has a character class or an escaped character, don't check the includes again below, because only
  // ripgrep knows what it matches.
  const isKnown = !job.include.some((glob) => /[[\\]/.test(glob));
  const wanted = isKnown ? job.include.flatMap(expandBraces).map(globToRegex) : [];
  const lines = new FoundLines(job.signal, collector, (line) => {
    const found = matchIn(line);
    // Check the includes again, because an ignore file in the folder can add files that match none of them.
    if (found && (wanted.length === 0 || wanted.some((glob) => glob.test(found.path))))
      collector.add(found.path, found.match);
  });
  const { code, stderr, timedOut, truncated } = await runProcess("rg", args, {
    cwd: job.realRoot,
    timeoutMs: SEARCH_TIME_LIMIT_MS,
    maxBytes: SEARCH_OUTPUT_CAP_BYTES,
    signal: lines.signal,
    take: lines.take,
  });
  if (code === 2 && lines.isEmpty) {
    const detail = stderr.replace(/^rg: /, "").trim().split("\n").slice(0, 4).join(" ");
    throw new SearchQueryError(`Invalid regular expression: ${detail}`);
  }
  return timedOut || truncated;
}

const SUBMATCHES = '"submatches":[';

/**
 * Parses a match from ripgrep's output. Null for other kinds of output. A line of a minified file can have megabytes of
 * match positions, so this only reads those in the part that is shown.
 */
export function matchIn(line: string): { path: string; match: SearchMatch } | null {
  if (!line.startsWith('{"type":"match"')) return null;
  const at = line.indexOf(SUBMATCHES);
  const event = at < 0 ? null : parseJson(`${line.slice(0, at)}${SUBMATCHES}]}}`);
  const data = isObject(event) && isObject(event.data) ? event.data : null;
  const [path, text] = [data?.path, data?.lines].map((value) => (isObject(value) ? value.text : null));
  const number = data?.line_number;
  if (typeof path !== "string" || typeof text !== "string" || typeof number !== "number") return null;
  const shown = text.replace(/\r?\n$/, "").slice(0, MATCH_TEXT_MAX);
  const ranges = rangesIn(line, at, shown);
  return { path: path.replace(/^\.\//, ""), match: { line: number, text: shown, ranges } };
}

/** Converts ripgrep's positions from bytes to characters. */
function rangesIn(line: string, from: number, shown: string): [number, number][] {
  const bytes = Buffer.from(shown);
  const charactersBefore = (offset: number) =>
    bytes.toString("utf8", 0, Math.min(offset, bytes.length)).length;
  const ranges: [number, number][] = [];
  const positions = /"start":(\d+),"end":(\d+)\}/g;
  positions.lastIndex = from;
  for (let found = positions.exec(line); found; found = positions.exec(line)) {
    const start = Number(found[1]);
    if (start >= bytes.length) break;
    ranges.push([charactersBefore(start), charactersBefore(Number(found[2]))]);
  }
  return ranges;
}

/*
 * Gives each Python script a typed function. A runner names the input files, arguments and
 * expected outputs, hands them to runSeoScript, and turns the returned text into rows, maps or
 * counts. Failures come back in `error` rather than as exceptions from the script. Most runners
 * then empty their other fields, but a redirect check that hit its time limit and the archive
 * search return what they found as well. Two helpers at the end start no script: one prepares
 * addresses for the map builder, the other reads progress lines.
 */
import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { counted } from "../../../../common/counted.js";
import { isObject, parseJson } from "../../../../common/json.js";
import { oneLine } from "../../../../common/one-line.js";
import { withoutEnd } from "../../../../common/without-end.js";
import { countResumed, validateResumePath } from "./resume-file.js";
import { lastParagraph, rowsOf, runSeoScript, type ScriptOptions } from "./run-script.js";

export type CsvRow = Record<string, string>;

const MINUTE_MS = 60_000;
/**
 * Serves as output name, argument and key of the result, which must all be the same.
 */
const TABLES_FILE = "tables.csv";
const CLASSIFY_LIMIT_MS = 60 * MINUTE_MS;
/**
 * A classification gets one minute plus 15 seconds per page, up to the limit of an hour. Nine
 * pages get 195 seconds, and the limit is reached at 236 pages.
 */
const CLASSIFY_START_MS = MINUTE_MS;
const CLASSIFY_PAGE_MS = 15_000;
const ARCHIVE_LIMIT_MS = 15 * MINUTE_MS;
/**
 * About how long it takes at most to check a page again that didn't respond at first. It gets two more requests, with a
 * pause before each.
 */
const RETRY_SECONDS = 52.3;

/**
 * Callers must look at `error` first. Empty rows or text alone don't show whether a script failed
 * or found nothing.
 */
interface Failure {
  error?: string;
}

/** Writes corrections into an export of Rank Math. */
export async function runRankMathApply(
  exported: string,
  corrections: string,
  options: ScriptOptions = {},
): Promise<{ summary: string; text: string } & Failure> {
  // The caller's options are spread first, so they can set the time limit and the progress
  // callback but can't replace the inputs or arguments.
  const { summary, files, error } = await runSeoScript("rankmath_apply", ["updated.csv"], {
    ...options,
    purpose: "the merge cannot run",
    inputs: { "export.csv": exported, "corrections.csv": corrections },
    args: (at) => [
      ...["--export", at("export.csv"), "--corrections", at("corrections.csv")],
      ...["--out", at("updated.csv")],
    ],
  });
  if (error !== undefined) return { summary: "", text: "", error };
  return { summary, text: files["updated.csv"] ?? "" };
}

/** Runs a check of redirects. If it reaches its time limit, returns what it has found so far. */
export async function runRedirectScript(
  name: "redirect_audit" | "validate_destinations",
  csv: string,
  extraArgs: readonly string[],
  options: ScriptOptions = {},
): Promise<{ summary: string; rows: CsvRow[] } & Failure> {
  // The path depends on the content of the map, so any change to the CSV starts a new check. The
  // file is outside the run's temporary folder, which is deleted after each run.
  const resume = validateResumePath(name, csv);
  if (resume) await mkdir(dirname(resume), { recursive: true });
  const run = await runSeoScript(name, ["out.csv"], {
    ...options,
    purpose: "the audit scripts cannot run",
    inputs: { "redirects.csv": csv },
    args: (at) => [
      ...["--redirects", at("redirects.csv"), "--out", at("out.csv")],
      ...(resume ? ["--resume", resume] : []),
      ...extraArgs,
    ],
  });
  // Read the rows before looking at the outcome, because a stopped script may have written some of
  // them.
  const rows = rowsOf(run.files["out.csv"]);
  // This must come before the test of `error`. A run that was stopped has both fields set, and
  // would otherwise lose its rows.
  if (run.stoppedAfterMs !== undefined) {
    const error = stoppedSentence(name, run.stoppedAfterMs, await countResumed(resume), rows.length);
    return { summary: "", rows, error };
  }
  if (run.error !== undefined) return { summary: "", rows: [], error: run.error };
  // The output of a destination check also has lines about single pages, so only its last
  // paragraph is the summary.
  return { summary: resume ? lastParagraph(run.summary) : run.summary, rows };
}

/**
 * With 300,000 ms, 2 checked and 1 broken, the text says "after 5 minutes", "2 destinations
 * already checked" and "1 broken so far", followed by the advice to run it again. Parts with a
 * count of zero are left out.
 */
function stoppedSentence(name: string, timeoutMs: number, checked: number, broken: number): string {
  const start = `${name} was still running after ${Math.round(timeoutMs / MINUTE_MS)} minutes and was stopped`;
  const done = checked > 0 ? `, with ${counted(checked, "destination")} already checked` : "";
  const found = broken > 0 ? ` and ${broken} broken so far (shown below)` : "";
  const next =
    checked > 0
      ? "Run it again on the same map to carry on from there rather than restart."
      : "Nothing had been checked yet, so there is nothing to carry forward.";
  return `${start}${done}${found}. ${next}`;
}

/** Reads a Performance export. `text` is a summary, and `tables` contains all of its data. */
export async function runGscParse(
  spreadsheet: Uint8Array,
  brandTerms = "",
  options: ScriptOptions = {},
): Promise<{ text: string; tables: string } & Failure> {
  // Terms that are only spaces count as none, and the script then gets no `--brand` at all.
  const terms = brandTerms.trim();
  const { summary, files, error } = await runSeoScript("gsc_parse", [TABLES_FILE], {
    ...options,
    inputs: { "performance.xlsx": spreadsheet },
    // Write the terms into the same argument as `--brand`, because they may begin with a dash.
    args: (at) => [
      ...[at("performance.xlsx"), "--tables", at(TABLES_FILE)],
      ...(terms ? [`--brand=${terms}`] : []),
    ],
  });
  return error === undefined
    ? { text: summary, tables: files[TABLES_FILE] ?? "" }
    : { text: "", tables: "", error };
}

/** Finds the former names of pages whose addresses are now only numbers. */
export async function runWaybackRecover(
  host: string,
  sections = "p,c,b,s",
  options: ScriptOptions = {},
): Promise<{ summary: string; slugById: Map<string, string> } & Failure> {
  // The longer limit stands before the caller's options, so a caller can replace it. A `timeoutMs`
  // that is present but undefined replaces it too, and then the default of runSeoScript applies.
  const { summary, files, error } = await runSeoScript("wayback_recover", ["archive.json"], {
    timeoutMs: ARCHIVE_LIMIT_MS,
    ...options,
    args: (at) => [`--domain=${host}`, `--sections=${sections}`, "--out", at("archive.json")],
  });
  const found = parseJson(files["archive.json"] ?? "");
  // The file maps each number to an array whose second element is the name. Entries of another
  // shape or with an empty name are dropped, and a file that holds no object gives an empty map.
  const entries = Object.entries(isObject(found) ? found : {}).flatMap(([id, value]): [string, string][] => {
    const slug: unknown = Array.isArray(value) ? value[1] : null;
    return typeof slug === "string" && slug !== "" ? [[id, slug]] : [];
  });
  // Names that were found are returned even with an error, so a search that broke off is still of
  // use.
  return { summary, slugById: new Map(entries), ...(error !== undefined && { error }) };
}

export async function runRedirectMapBuild(
  deadUrls: readonly string[],
  redirectsCsv: string,
  site: string,
  options: ScriptOptions = {},
): Promise<
  { summary: string; importRows: CsvRow[]; reviewRows: CsvRow[]; alreadyCovered: number } & Failure
> {
  // The script gets only the path "map" and adds these endings itself, so the names here must
  // begin with the value of `--out`.
  const outputs = ["map-IMPORT.csv", "map-REVIEW.csv"];
  const { summary, files, error } = await runSeoScript("redirect_map_build", outputs, {
    ...options,
    inputs: { "dead.txt": lines(deadUrls), "redirects.csv": redirectsCsv },
    args: (at) => [
      ...["--dead", at("dead.txt"), "--redirects", at("redirects.csv")],
      ...[`--site=${site}`, "--out", at("map")],
    ],
  });
  if (error !== undefined) return { summary: "", importRows: [], reviewRows: [], alreadyCovered: 0, error };
  const importRows = rowsOf(files["map-IMPORT.csv"]);
  const reviewRows = rowsOf(files["map-REVIEW.csv"]);
  // The script doesn't report this number, so it is what remains: 7 addresses with 1 to import and
  // 3 to review give 3. Every address that is in neither file counts, and the result can't be
  // negative.
  const alreadyCovered = Math.max(0, deadUrls.length - importRows.length - reviewRows.length);
  return { summary, importRows, reviewRows, alreadyCovered };
}

export async function runClassifyPages(
  urls: readonly string[],
  options: ScriptOptions = {},
): Promise<{ summary: string; rows: CsvRow[]; unmeasured: number } & Failure> {
  const { summary, files, error } = await runSeoScript("classify_pages", ["classification.csv"], {
    timeoutMs: Math.min(CLASSIFY_LIMIT_MS, CLASSIFY_START_MS + CLASSIFY_PAGE_MS * urls.length),
    ...options,
    inputs: { "urls.txt": lines(urls) },
    args: (at) => ["--urls", at("urls.txt"), "--out", at("classification.csv")],
  });
  if (error !== undefined) return { summary: "", rows: [], unmeasured: 0, error };
  const rows = rowsOf(files["classification.csv"]);
  // The values are text from a CSV, so compare with "0" and not with a number. Pages with ERR were
  // not read at all and are left out.
  const unmeasured = rows.filter(({ track, desc_words }) => track !== "ERR" && desc_words === "0").length;
  return { summary: lastParagraph(summary), rows, unmeasured };
}

/** Writes one value per line. Line breaks within a value are removed. */
const lines = (values: readonly string[]) => values.map((value) => `${oneLine(value)}\n`).join("");

/** Adds the former names of pages to numeric addresses, so that they can be matched. */
export function enrichDeadUrls(
  deadUrls: readonly string[],
  slugById: ReadonlyMap<string, string>,
): { urls: string[]; recovered: number } {
  let recovered = 0;
  const urls = deadUrls.map((url) => {
    // Matches one to seven digits after the last slash, so "/p/1234/" gives the prefix "/p/" and
    // the id "1234". Without a match both are empty, and the address is returned as it is.
    const [, prefix = "", id = ""] = /^(.*\/)(\d{1,7})\/?$/.exec(url.trim()) ?? [];
    const slug = slugById.get(id);
    const section = withoutEnd(prefix.replace(/^\/+/, ""), "/");
    // Only a number directly below one section gets a name. A full URL has further slashes before
    // the number, so it stays unchanged too, and callers must pass paths.
    if (!slug || section === "" || section.includes("/")) return url;
    recovered += 1;
    // The number stays at the end, so "/p/1234" becomes "/p/blue-lamp/1234". A slash at the end is
    // not kept.
    return `${prefix}${slug}/${id}`;
  });
  return { urls, recovered };
}

/** Estimates how many pages will be checked again, and how long that may take. They are checked one at a time. */
export function estimateRemaining(
  progress: readonly string[],
): { pending: number; worstCaseSec: number } | undefined {
  // Start with the newest line, because an earlier one may have an outdated count.
  for (const line of progress.toReversed()) {
    const pending = /first pass:.*?(\d+)\s+status-0/.exec(line)?.[1];
    // `pending` is still text here, so "0" passes and gives an estimate of 0 seconds. Undefined
    // means that no line had a count.
    if (pending)
      return { pending: Number(pending), worstCaseSec: Math.round(Number(pending) * RETRY_SECONDS) };
  }
  return undefined;
}

/*
 * Runs the slow jobs: checking where redirects lead, finding destinations for dead URLs, and
 * classifying pages. Each exported starter hands a `work` function to `startTrackedRun`, and
 * callers later read the outcome by job id through `runStatus`. The two jobs on redirects first
 * let `scriptMap` turn the user's files into a table for the scripts. A destination check does
 * this before its run starts, so unusable input fails the request itself, while a map build checks
 * its site inside the run.
 */
import { counted } from "../../../common/counted.js";
import { SHOWN_REVIEW_ROWS } from "../../../common/cowork/redirects.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { CoworkContext } from "../context.js";
import { runStatus, startTrackedRun } from "../items/tracked-run.js";
import { filesOf, MAX_SENT_ROWS, type ScriptInput } from "./map-procedures.js";
import { toRankMathImport } from "./redirects/exports.js";
import { inMapThread } from "./redirects/in-map-thread.js";
import { hostOf, normaliseDestination, siteAddress } from "./redirects/normalise-url.js";
import {
  type CsvRow,
  enrichDeadUrls,
  estimateRemaining,
  runClassifyPages,
  runRedirectMapBuild,
  runRedirectScript,
  runWaybackRecover,
} from "./scripts/scripts.js";

/**
 * Only the parts of the context that these jobs need, so a caller doesn't have to supply a whole
 * one.
 */
type Context = Pick<CoworkContext, "getCoworkerStore" | "isClosing">;

/**
 * 45 minutes, in milliseconds: 2,700,000.
 */
const CHECK_LIMIT_MS = 45 * 60_000;
const ARCHIVE_NAME = "web.archive.org";
const LOST_CHECK = "That check is no longer running — the server restarted. Run it again.";
/**
 * Exported because the router passes it to `runStatus` for map builds and page classifications.
 */
export const LOST_RUN = "That run is no longer going — the server restarted. Start it again.";
const NO_HOST = "Add the site URL. The redirects name no host, so nobody can tell where they lead.";

export interface DestinationCheck {
  summary: string;
  broken: CsvRow[];
  /**
   * How many rows were left out of `broken` because of the limit.
   */
  truncated: number;
  error?: string;
}

export async function startDestinationCheck(
  ctx: Context,
  input: ScriptInput & { label?: string | undefined },
) {
  // The last argument also includes patterns whose destination is the same for all pages.
  // `findDestinations` leaves it out and gets only the rules for single addresses.
  const { csv, rules, site, hasPaths } = await inMapThread("scriptMap", filesOf(input), input.siteUrl, true);
  // A destination like "/help" can't be requested without a host. If all destinations are full
  // addresses, the check works without a site.
  if (hasPaths && !site) throw new RpcError("BAD_REQUEST", NO_HOST);
  const args = ["--workers", "6", ...(site ? [`--site=${site}`] : [])];
  return startTrackedRun<DestinationCheck>(ctx, {
    type: "seo",
    title: `Destinations · ${input.label?.trim() || `${rules} rules`}`,
    input: { kind: "destination-check", rules },
    request: null,
    async work(onProgress) {
      const options = { timeoutMs: CHECK_LIMIT_MS, onProgress };
      // An error is returned with the rows instead of thrown, so `destinationCheck` can still show
      // whatever the script delivered.
      const { summary, rows, error } = await runRedirectScript("validate_destinations", csv, args, options);
      const truncated = Math.max(0, rows.length - MAX_SENT_ROWS);
      return { summary, broken: rows.slice(0, MAX_SENT_ROWS), truncated, ...(error && { error }) };
    },
    // Tells the tracked run about an error in the result, because `work` itself doesn't throw
    // then.
    errorOf: ({ error }) => error,
  });
}

/**
 * Can be called at any time during a run. Until there is a result, `broken` is empty and
 * `truncated` is 0.
 */
export function destinationCheck(jobId: string) {
  const { status, elapsedMs, progress, error, result } = runStatus(jobId, LOST_CHECK);
  const found = isCheck(result) ? result : null;
  return {
    status,
    elapsedMs,
    progress,
    remaining: status === "running" ? (estimateRemaining(progress) ?? null) : null,
    error: error ?? found?.error,
    summary: found?.summary,
    broken: found?.broken ?? [],
    truncated: found?.truncated ?? 0,
  };
}

/**
 * The type of a run's result is unknown here, so `broken` serves as the mark of a check. The
 * result of a map build has no such field and counts as none.
 */
const isCheck = (result: unknown): result is DestinationCheck =>
  typeof result === "object" && result !== null && "broken" in result;

export interface MapBuildInput extends ScriptInput {
  deadUrls: readonly string[];
  site: string;
  useArchive: boolean;
  archiveSections: string;
}

export interface MapBuild {
  summary: string;
  note: string;
  imported: number;
  /**
   * Counts all rows for review, while `reviewRows` holds at most `SHOWN_REVIEW_ROWS` of them.
   */
  toReview: number;
  reviewRows: CsvRow[];
  importCsv: string;
  filename: string;
}

export function buildMap(ctx: Context, input: MapBuildInput) {
  // Counts the URLs as entered. `findDestinations` removes duplicates, so its progress messages
  // may show a lower number.
  const count = input.deadUrls.length;
  return startTrackedRun<MapBuild>(ctx, {
    type: "seo",
    title: `Dead URLs · ${counted(count, "URL")}`,
    input: { kind: "map-build", urls: count },
    request: { urls: input.deadUrls, useArchive: input.useArchive },
    work: (report) => findDestinations(input, report),
  });
}

async function findDestinations(input: MapBuildInput, report: (line: string) => void): Promise<MapBuild> {
  const site = siteAddress(input.site) ?? "";
  const host = hostOf(site);
  // Without this check, `new URL(site)` below could throw an error that doesn't quote what the
  // user typed.
  if (!URL.canParse(site) || !host) throw new RpcError("BAD_REQUEST", `"${input.site}" is not a URL.`);
  // Search Console lists pages with their host, so remove it.
  const dead = [...new Set(input.deadUrls.map((url) => onSite(url, host)))];
  // Must keep the order of `dead`, because `handedIn` pairs the two lists by position.
  let urls = dead;
  let recovered = 0;
  let note = "";
  if (input.useArchive) {
    report(`Looking up ${host} on ${ARCHIVE_NAME} — this is the slow part.`);
    // `hostname` leaves out a port, unlike `site`.
    const archive = await runWaybackRecover(new URL(site).hostname, input.archiveSections, {
      onProgress: report,
    });
    // A failed lookup doesn't end the run. `urls` then stays equal to `dead`, and the note tells
    // the user.
    if (archive.error === undefined) ({ urls, recovered } = enrichDeadUrls(dead, archive.slugById));
    else note = `The archive lookup failed (${archive.error}), so numeric-only URLs were matched without it.`;
  }
  report(`Matching ${urls.length} URLs against the live sitemap.`);
  const { csv } = await inMapThread("scriptMap", filesOf(input), site);
  const built = await runRedirectMapBuild(urls, csv, site, { onProgress: report });
  // Without this result there is nothing to import, so the run fails here, unlike after a failed
  // archive lookup.
  if (built.error !== undefined) throw new Error(built.error);
  // Write the rules for the addresses that the user entered. The names from the archive were only added to find
  // matching pages, so no visitor uses the addresses that contain them.
  const handedIn = new Map(urls.map((url, index) => [url, dead[index] ?? url]));
  // The script may return a source without its first slash, so "old-page" is also looked up as
  // "/old-page". A source found neither way stays as it is.
  const sourceOf = ({ source = "" }: CsvRow) => handedIn.get(source) ?? handedIn.get(`/${source}`) ?? source;
  // The import gets sources without the first slash: "/old-page" becomes "old-page". The rows for
  // review keep it.
  const importRows = built.importRows.map((row) => ({ ...row, source: sourceOf(row).replace(/^\//, "") }));
  const reviewRows = built.reviewRows.map((row) => ({ ...row, source: sourceOf(row) }));
  const parts = [
    `${importRows.length} ready to import`,
    `${reviewRows.length} for review`,
    ...(built.alreadyCovered > 0 ? [`${built.alreadyCovered} already covered`] : []),
    ...(recovered > 0 ? [`${recovered} slugs recovered from the archive`] : []),
  ];
  return {
    summary: `${parts.join(", ")}.`,
    note,
    imported: importRows.length,
    toReview: reviewRows.length,
    reviewRows: reviewRows.slice(0, SHOWN_REVIEW_ROWS),
    importCsv: toRankMathImport(importRows),
    filename: "redirects-new-rules.csv",
  };
}

/** Removes the site's host from an address. Everything else stays as the user typed it. */
function onSite(url: string, host: string): string {
  const address = url.trim();
  // Addresses on other hosts are only trimmed.
  if (hostOf(address) !== host) return address;
  return normaliseDestination(address, host) === "/" ? "/" : address.replace(/^[a-z]+:\/\/[^/?#]*/i, "");
}

export function classifyPages(ctx: Context, urls: readonly string[]) {
  return startTrackedRun(ctx, {
    type: "seo",
    title: `Rewrite or reindex · ${counted(urls.length, "page")}`,
    input: { kind: "classify-pages", urls: urls.length },
    request: { urls },
    async work(onProgress) {
      const { error, summary, rows, unmeasured } = await runClassifyPages(urls, { onProgress });
      // A failed classification keeps no rows, unlike a destination check.
      if (error !== undefined) throw new Error(error);
      const tracks: Record<string, number> = {};
      // Counts the pages per track, with "?" for an empty one. Tracks "a", "a" and "" give 2 for
      // "a" and 1 for "?".
      for (const { track } of rows) tracks[track || "?"] = (tracks[track || "?"] ?? 0) + 1;
      return { summary, rows, unmeasured, tracks };
    },
  });
}

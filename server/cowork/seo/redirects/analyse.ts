import { auditRedirects, type IssueCounts, rulesBySource, summariseIssues } from "./audit.js";
import { correctMap, type LeftByHand, leftByHand, type MapCorrections } from "./correct-map.js";
import { applyRedirectFixes } from "./fixes.js";
import { siteAddress } from "./normalise-url.js";
import { poolRules, type ReadFile, readMapFile } from "./read-map.js";
import { recommendDestination } from "./recommend-destination.js";
import { type MapFile, takesPart, type UnreadableLine } from "./rule.js";

export interface RedirectConflict {
  findingId: string;
  source: string;
  evidence: string;
  candidates: { destination: string; recommended: boolean; why?: string }[];
}

export interface MapAnalysis {
  read: { name: string; format: ReadFile["format"]; rules: number }[];
  /** Without those that say the same twice. */
  total: number;
  /** The first of them. */
  unreadable: UnreadableLine[];
  unreadableCount: number;
  counts: IssueCounts;
  autoFixed: number;
  /** What no export could mend, as far as nothing of it has to be decided first. */
  byHand: LeftByHand;
  /** Whether that is all: each line could be read, and tried on the pages that it may be for. */
  areLinesJudged: boolean;
  conflicts: RedirectConflict[];
}

const SHOWN_UNREADABLE = 500;

/** Reads the files as one map, and gives what only a person can decide. */
export function analyseMap({
  files,
  siteUrl,
  catchAlls = [],
}: {
  files: readonly MapFile[];
  siteUrl?: string;
  catchAlls?: readonly string[];
}): MapAnalysis {
  const read = files.map((file) => readMapFile(file, siteAddress(siteUrl)));
  const pool = poolRules(read.map(({ redirects }) => redirects));
  const rules = pool.filter(takesPart);
  const findings = auditRedirects(rules, catchAlls.length > 0 ? { catchAlls } : {});
  const groups = rulesBySource(rules);
  const order = new Intl.Collator();
  const conflicts = findings
    .filter(({ kind }) => kind === "conflicting-source")
    .map(({ id, source, evidence }): RedirectConflict => {
      const all = new Set(groups.get(source)?.map(({ destination }) => destination));
      // Nobody should send a page to itself.
      const destinations = [...all].filter((destination) => destination !== "" && destination !== source);
      const choice = recommendDestination(source, destinations);
      const candidates = destinations.map((destination) =>
        destination === choice?.destination
          ? { destination, recommended: true, why: choice.why }
          : { destination, recommended: false },
      );
      return { findingId: id, source, evidence, candidates };
    })
    .sort((a, b) => order.compare(a.source, b.source));
  const unreadable = read.flatMap((file) => file.unreadable);
  const corrections = correctedExport(files, read, siteUrl);
  return {
    read: read.map(({ name, format, redirects }) => ({ name, format, rules: redirects.length })),
    total: pool.length,
    unreadable: unreadable.slice(0, SHOWN_UNREADABLE),
    unreadableCount: unreadable.length,
    counts: summariseIssues(findings),
    autoFixed: applyRedirectFixes(rules, findings).applied.length,
    byHand: leftByHand(corrections),
    areLinesJudged: corrections.areJudged,
    conflicts,
  };
}

/** The page exports the longest file that can be imported again. */
function correctedExport(
  files: readonly MapFile[],
  read: readonly ReadFile[],
  siteUrl: string | undefined,
): MapCorrections {
  const exports = files.filter((_, index) => read[index]?.format === "rankmath");
  const [longest] = exports.toSorted((a, b) => b.text.length - a.text.length);
  const others = files.filter((file) => file !== longest);
  const exported = longest?.text ?? "";
  return correctMap({ exported, others, decisions: [], ...(siteUrl && { siteUrl }) });
}

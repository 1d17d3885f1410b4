import { auditRedirects, type IssueCounts, rulesBySource, summariseIssues } from "./audit.js";
import { correctMap, type LeftByHand, leftByHand, type MapCorrections } from "./correct-map.js";
import { applyRedirectFixes } from "./fixes.js";
import { siteAddress } from "./normalise-url.js";
import { poolRules, type ReadFile, readMapFile } from "./read-map.js";
import { recommendDestination } from "./recommend-destination.js";
import { isComparable, type MapFile, type UnreadableLine } from "./rule.js";

export interface RedirectConflict {
  findingId: string;
  source: string;
  evidence: string;
  candidates: { destination: string; recommended: boolean; why?: string }[];
}

export interface MapAnalysis {
  read: { name: string; format: ReadFile["format"]; rules: number }[];
  /** The number of rules without duplicates. */
  total: number;
  /** The first unreadable lines. `unreadableCount` counts all of them. */
  unreadable: UnreadableLine[];
  unreadableCount: number;
  counts: IssueCounts;
  autoFixed: number;
  /** What the user has to change by hand, apart from conflicts that still need a decision. */
  byHand: LeftByHand;
  /** Whether `byHand` is complete: all lines could be read, and could be tried on the pages that they may affect. */
  areLinesJudged: boolean;
  conflicts: RedirectConflict[];
}

const SHOWN_UNREADABLE = 500;

/** Reads the files as one map. Returns its problems, and the conflicts that only the user can resolve. */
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
  const rules = pool.filter(isComparable);
  const findings = auditRedirects(rules, catchAlls.length > 0 ? { catchAlls } : {});
  const groups = rulesBySource(rules);
  const order = new Intl.Collator();
  const conflicts = findings
    .filter(({ kind }) => kind === "conflicting-source")
    .map(({ id, source, evidence }): RedirectConflict => {
      const all = new Set(groups.get(source)?.map(({ destination }) => destination));
      // Don't offer to redirect a page to itself.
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

/** Corrects the longest file that can be imported again, because that is the one that the page exports. */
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

import { csvText, parseCsv } from "../../../../common/csv.js";
import { auditRedirects, circlesOf } from "./audit.js";
import { applyDecisions, type DecidedRules, type RedirectDecision } from "./decisions.js";
import { applyRedirectFixes } from "./fixes.js";
import { normaliseDestination, siteAddress, withScheme } from "./normalise-url.js";
import { judgeOtherFiles } from "./other-files.js";
import { type Outcome, type OutcomeOf, outcomeOfRule } from "./outcome.js";
import { readMapFile } from "./read-map.js";
import { isRankMathExport, readRankMathRows } from "./read-rules.js";
import { type MapFile, type RedirectRule, takesPart } from "./rule.js";

export interface MapToCorrect {
  /** The export that takes the corrections. */
  exported: string;
  others?: readonly MapFile[];
  siteUrl?: string;
  decisions: readonly RedirectDecision[];
}

export interface MapCorrections {
  /** For the script that merges them: what a redirect's id gets. Without an id it is left to the user. */
  csv: string;
  corrected: number;
  /** The redirects that are to go. */
  deletions: string[];
  /** Rows that should go, but share their redirect with one that stays. */
  byHand: { source: string; destination: string }[];
  decided: number;
  fixed: number;
  /** Lines of the other files that go on sending visitors elsewhere: a server follows them before it asks the plugin. */
  otherFiles: string[];
  /** Whether all lines of the other files could be read, and tried on the pages that they may be for. */
  areJudged: boolean;
  /** Addresses that lead to each other. */
  circles: string[];
  stale: DecidedRules["stale"];
}

/** What is left to people once the corrected export is imported. */
export interface LeftByHand extends Pick<MapCorrections, "otherFiles" | "circles"> {
  /** Addresses that share their redirect with others, which are to lead elsewhere. */
  skippedMultiSource: { source: string; intended_destination: string }[];
  unsafeDeletions: MapCorrections["byHand"];
}

export function leftByHand({ csv, byHand, otherFiles, circles }: MapCorrections): LeftByHand {
  const skippedMultiSource = parseCsv(csv).rows.flatMap(({ id, source = "", destination = "" }) =>
    id ? [] : [{ source, intended_destination: destination || "410 (gone)" }],
  );
  return { skippedMultiSource, unsafeDeletions: byHand, otherFiles, circles };
}

interface ExportRow {
  id: string;
  /** Null where the row plays no part, such as one for many addresses. */
  rule: RedirectRule | null;
  does: Outcome;
}

const isSame = (a: Outcome, b: Outcome) => a.end === b.end && a.code === b.code;

/** What has to change in an export for its addresses to lead where they should. */
export function correctMap({ exported, others = [], siteUrl, decisions }: MapToCorrect): MapCorrections {
  const site = siteAddress(siteUrl);
  const { rows, siteHost } = readExport(exported, site);
  const otherMaps = others.map((file) => readMapFile(file, site));
  const otherRules = otherMaps.flatMap(({ redirects }) => redirects).filter(takesPart);
  const rules = [...rows.flatMap(({ rule }) => rule ?? []), ...otherRules];
  const ownSources = new Set(rows.flatMap(({ rule }) => rule?.source ?? []));

  const comparable = decisions.map((decision) => {
    // The site may have been named since it was chosen, so that its own pages are paths by now.
    const chosen = decision.custom ? withScheme(decision.destination.trim()) : decision.destination;
    const destination = normaliseDestination(chosen, siteHost) || chosen;
    return { ...decision, destination, ...(decision.custom && { written: chosen }) };
  });

  const decided = applyDecisions(rules, comparable);
  const findings = auditRedirects(decided.redirects);
  const fixes = applyRedirectFixes(decided.redirects, findings);
  const undecided = new Set(
    findings.filter(({ kind }) => kind === "conflicting-source").map(({ source }) => source),
  );
  // The map's own spelling of a page comes first: with or without the host, and the slash at the end.
  const spelling = new Map<string, string>();
  for (const { rule, does } of rows)
    if (rule?.written && !spelling.has(does.end)) spelling.set(does.end, rule.written);
  const outcomes = new Map<string, Outcome>();
  for (const rule of fixes.redirects) {
    if (undecided.has(rule.source)) continue;
    const outcome = outcomeOfRule(rule, siteHost);
    outcomes.set(rule.source, outcome);
    if (rule.written && !spelling.has(outcome.end)) spelling.set(outcome.end, rule.written);
  }
  const isOwn = ({ source }: { source: string }) => ownSources.has(source);
  const outcomeOf = (source: string) => (undecided.has(source) ? "as it is" : (outcomes.get(source) ?? null));
  const plan = planRows(rows, outcomeOf);
  const pages = new Set(rules.map(({ source }) => source));
  // Another export of the plugin is an older state of it, which no server follows.
  const followed = otherMaps.filter(({ format }) => format !== "rankmath");
  const judged = judgeOtherFiles(followed, siteHost, pages, outcomeOf);
  const lines = plan.corrections.map(({ source, outcome, id }) => [
    source.replace(/^\//, ""),
    spelling.get(outcome.end) ?? outcome.end,
    String(outcome.code),
    id,
  ]);
  return {
    csv: csvText([["source", "destination", "type", "id"], ...lines]),
    corrected: plan.corrections.filter(({ id }) => id !== "").length,
    deletions: plan.deletions,
    byHand: plan.byHand,
    decided: decided.resolved.filter(isOwn).length,
    fixed: fixes.applied.filter((note) => isOwn(note) && !undecided.has(note.source)).length,
    otherFiles: judged.toChange,
    areJudged: judged.areJudged,
    circles: circlesOf(decided.redirects, findings),
    stale: decided.stale,
  };
}

function readExport(text: string, site: string | undefined): { rows: ExportRow[]; siteHost: string | null } {
  const { headers, rows } = parseCsv(text);
  if (!isRankMathExport(headers)) return { rows: [], siteHost: null };
  const { rules, siteHost } = readRankMathRows(rows, site);
  const read = rows.map(({ id = "" }, index) => {
    const rule = rules[index] ?? null;
    const does = rule ? outcomeOfRule(rule, siteHost) : { end: "", code: 0 };
    return { id, rule: rule && takesPart(rule) ? rule : null, does };
  });
  return { rows: read, siteHost };
}

interface RowPlan {
  corrections: { source: string; outcome: Outcome; id: string }[];
  deletions: string[];
  byHand: MapCorrections["byHand"];
}

/**
 * The plugin changes or removes a redirect by its id, with all addresses that it stands for. So for each address one row
 * is chosen that can carry the outcome without touching the others, and the rest goes.
 */
function planRows(rows: readonly ExportRow[], outcomeOf: OutcomeOf): RowPlan {
  const byId = groupBy(rows, ({ id }) => id);
  const bySource = groupBy(
    rows.filter(({ rule }) => rule !== null),
    ({ rule }) => rule?.source ?? "",
  );
  const siblings = ({ id }: ExportRow) => (id === "" ? [] : (byId.get(id) ?? []));
  const isShared = (row: ExportRow) => siblings(row).some(({ rule }) => rule?.source !== row.rule?.source);
  /** Whether all addresses of the row's redirect are to do the same. */
  const canCarry = (row: ExportRow, outcome: Outcome) =>
    row.id !== "" &&
    siblings(row).every(({ rule }) => {
      const wanted = rule && outcomeOf(rule.source);
      return wanted !== null && wanted !== "as it is" && isSame(wanted, outcome);
    });

  const plan: RowPlan = { corrections: [], deletions: [], byHand: [] };
  const leaving = new Set<ExportRow>();
  for (const [source, group] of bySource) {
    const outcome = outcomeOf(source);
    if (outcome === "as it is") continue;
    if (outcome === null) {
      for (const row of group) leaving.add(row);
      continue;
    }
    // A row that others share can't be removed, so it is the one to keep.
    const right = group.filter(({ does }) => isSame(does, outcome));
    const carrier =
      right.find(isShared) ??
      right.find(({ id }) => id !== "") ??
      right[0] ??
      group.find((row) => !isShared(row) && canCarry(row, outcome)) ??
      group.find((row) => canCarry(row, outcome));
    if (!carrier || !right.includes(carrier))
      plan.corrections.push({ source, outcome, id: carrier?.id ?? "" });
    if (!carrier) continue;
    for (const row of group)
      if (row !== carrier && (row.id === "" || row.id !== carrier.id)) leaving.add(row);
  }
  for (const row of leaving) {
    if (row.id !== "" && siblings(row).every((sibling) => leaving.has(sibling))) plan.deletions.push(row.id);
    else plan.byHand.push({ source: row.rule?.source ?? "", destination: row.rule?.destination ?? "" });
  }
  plan.deletions = [...new Set(plan.deletions)];
  return plan;
}

function groupBy<T>(items: readonly T[], keyOf: (item: T) => string): Map<string, T[]> {
  const groups = new Map<string, T[]>();
  for (const item of items) {
    const group = groups.get(keyOf(item));
    if (group) group.push(item);
    else groups.set(keyOf(item), [item]);
  }
  return groups;
}

/** Marks redirects for the plugin to remove. */
export function markDeletions(text: string, ids: readonly string[]): { text: string; marked: number } {
  const { headers, rows } = parseCsv(text);
  const wanted = new Set(ids);
  let marked = 0;
  const cells = rows.map((row) => {
    const goes = wanted.has(row.id ?? "");
    if (goes) marked += 1;
    return headers.map((header) => (goes && header === "destination" ? "DELETE" : (row[header] ?? "")));
  });
  return { text: csvText([headers, ...cells]), marked };
}

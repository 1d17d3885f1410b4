import { csvText, parseCsv } from "../../../../common/csv.js";
import { auditRedirects, circlesOf } from "./audit.js";
import { applyDecisions, type DecidedRules, type RedirectDecision } from "./decisions.js";
import { applyRedirectFixes } from "./fixes.js";
import { normaliseDestination, siteAddress, withScheme } from "./normalise-url.js";
import { judgeOtherFiles } from "./other-files.js";
import { type Outcome, type OutcomeOf, outcomeOfRule } from "./outcome.js";
import { readMapFile } from "./read-map.js";
import { isRankMathExport, readRankMathRows } from "./read-rules.js";
import { isComparable, type MapFile, type RedirectRule } from "./rule.js";

export interface MapToCorrect {
  /** The export that will be corrected. */
  exported: string;
  others?: readonly MapFile[];
  siteUrl?: string;
  decisions: readonly RedirectDecision[];
}

export interface MapCorrections {
  /**
   * The corrections, for the script that writes them into the export by id. A row without an id is left to the user.
   */
  csv: string;
  corrected: number;
  /** The ids of the redirects to remove. */
  deletions: string[];
  /** Rows that should be removed, but share their redirect with a row that stays. */
  byHand: { source: string; destination: string }[];
  decided: number;
  fixed: number;
  /**
   * Lines of other files that still lead visitors elsewhere, because the server applies them before it asks Rank Math.
   */
  otherFiles: string[];
  /** Whether all lines of the other files could be read, and could be tried on the pages that they may affect. */
  areJudged: boolean;
  /** Descriptions of addresses that lead to each other. */
  circles: string[];
  stale: DecidedRules["stale"];
}

/** What the user has to do after importing the corrected export. */
export interface LeftByHand extends Pick<MapCorrections, "otherFiles" | "circles"> {
  /** Addresses that share their redirect with others, but need another destination. */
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
  /** Null if the row is ignored, for example because it covers many addresses. */
  rule: RedirectRule | null;
  does: Outcome;
}

const isSame = (a: Outcome, b: Outcome) => a.end === b.end && a.code === b.code;

/** Finds the changes after which the addresses of an export lead to the right pages. */
export function correctMap({ exported, others = [], siteUrl, decisions }: MapToCorrect): MapCorrections {
  const site = siteAddress(siteUrl);
  const { rows, siteHost } = readExport(exported, site);
  const otherMaps = others.map((file) => readMapFile(file, site));
  const otherRules = otherMaps.flatMap(({ redirects }) => redirects).filter(isComparable);
  const rules = [...rows.flatMap(({ rule }) => rule ?? []), ...otherRules];
  const ownSources = new Set(rows.flatMap(({ rule }) => rule?.source ?? []));

  const comparable = decisions.map((decision) => {
    // Remove the site's host from the destination, as in the map. The decision may still contain it if the user entered
    // the site's address only later.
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
  // Prefer the map's own spelling of a page, which may include the host and a final slash.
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
  // Ignore other exports of Rank Math, because they are older states that no server applies.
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
    return { id, rule: rule && isComparable(rule) ? rule : null, does };
  });
  return { rows: read, siteHost };
}

interface RowPlan {
  corrections: { source: string; outcome: Outcome; id: string }[];
  deletions: string[];
  byHand: MapCorrections["byHand"];
}

/**
 * Rank Math changes and removes redirects by id, together with all of their addresses. So for each address, this picks
 * one row that can get the outcome without affecting other addresses, and removes the other rows.
 */
function planRows(rows: readonly ExportRow[], outcomeOf: OutcomeOf): RowPlan {
  const byId = groupBy(rows, ({ id }) => id);
  const bySource = groupBy(
    rows.filter(({ rule }) => rule !== null),
    ({ rule }) => rule?.source ?? "",
  );
  const siblings = ({ id }: ExportRow) => (id === "" ? [] : (byId.get(id) ?? []));
  const isShared = (row: ExportRow) => siblings(row).some(({ rule }) => rule?.source !== row.rule?.source);
  /** Whether all addresses of the row's redirect should get this outcome. */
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
    // Prefer a row whose redirect has other addresses too, because it can't be removed.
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

/** Marks redirects so that Rank Math removes them. */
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

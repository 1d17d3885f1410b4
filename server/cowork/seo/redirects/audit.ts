/*
 * Looks for problems in a list of redirect rules and describes each as a finding with evidence
 * and, where possible, a suggestion. The rules are grouped by source to find duplicates and
 * conflicts, and followed from source to destination to find circles and chains. One rule can lead
 * to several findings, and the other functions here count them or pick out the circles. The rules
 * themselves aren't changed.
 */
import { listed } from "../../../../common/listed.js";
import { withoutEnd } from "../../../../common/without-end.js";
import { findCircles, nextRules } from "./circles.js";
import type { RedirectRule } from "./rule.js";

/**
 * `FindingKind` and `IssueCounts` derive from this list, so a new kind won't compile until
 * `summariseIssues` has a counter for it.
 */
export const FINDING_KINDS = [
  "soft-404",
  "loop",
  "chain",
  "conflicting-source",
  "duplicate-source",
  "non-permanent",
] as const;

export type FindingKind = (typeof FINDING_KINDS)[number];

export interface RedirectFinding {
  /** Not unique: a source can have the same problem twice. */
  id: string;
  kind: FindingKind;
  source: string;
  evidence: string;
  /**
   * Missing if there is no single answer, as with conflicting destinations.
   */
  suggestion?: string;
}

export type IssueCounts = Record<FindingKind, number>;

/**
 * Applies only if the caller leaves out `catchAlls`. An empty list would switch the soft-404 check
 * off, which is why `analyseMap` passes no option at all in that case.
 */
const DEFAULT_CATCH_ALLS = ["/", "/equipment", "/shop", "/products", "/home", "/index.php"];
/**
 * Old addresses of the home page. Sending "/index.html" to "/" is right, so it isn't reported as a
 * soft 404.
 */
const HOME_PAGES = ["/", "/home", "/homepage", "/index", "/index.php", "/index.html", "/main"];
const TEMPORARY = [302, 307];
const SHOWN_DESTINATIONS = 3;

/**
 * Makes "/shop/" and "/shop" equal. The fallback keeps the root, which would otherwise become
 * empty.
 */
const withoutTrailingSlashes = (path: string) => withoutEnd(path, "/") || "/";

/**
 * Keeps the order of the rules within each group. `chainOf` relies on it when it takes the first
 * rule of a destination.
 */
export function rulesBySource(rules: readonly RedirectRule[]): Map<string, RedirectRule[]> {
  const groups = new Map<string, RedirectRule[]>();
  for (const rule of rules) {
    const group = groups.get(rule.source);
    if (group) group.push(rule);
    else groups.set(rule.source, [rule]);
  }
  return groups;
}

/** Finds redirects that make a relaunched site lose visitors. */
export function auditRedirects(
  rules: readonly RedirectRule[],
  { catchAlls = DEFAULT_CATCH_ALLS }: { catchAlls?: readonly string[] } = {},
): RedirectFinding[] {
  const groups = rulesBySource(rules);
  // Counts different destinations, not rules: two rules to "/a" don't make a source open, but one
  // to "/a" and one to "/b" do.
  const isOpen = (source: string) =>
    new Set(groups.get(source)?.map(({ destination }) => destination)).size > 1;
  const next = nextRules(rules, isOpen);
  const circles = findCircles(next);
  const isInCircle = new Set(circles.flat());
  /**
   * Whether a rule leads into a circle. It isn't reported as a chain then, because there is no end to which it could
   * point directly.
   */
  const leadsIntoCircle = ({ source }: RedirectRule) => {
    // Ends the walk if it comes back to a source it has already seen. For example, with "/b" and
    // "/c" in a circle, a rule from "/a" to "/b" is recognised at the second step.
    const visited = new Set<string>();
    for (
      let at: string | undefined = source;
      at !== undefined && !visited.has(at);
      at = next.get(at)?.destination
    ) {
      if (isInCircle.has(at)) return true;
      visited.add(at);
    }
    return false;
  };
  // The groups of findings overlap on purpose: a 302 to "/" is both a soft 404 and non-permanent.
  return [
    ...[...groups.values()].flatMap(auditSource),
    ...circles.map((circle) =>
      finding("loop", circle[0] ?? "", circleSentence(circle), "Decide where their visitors belong."),
    ),
    ...rules.filter((rule) => !leadsIntoCircle(rule)).flatMap((rule) => chainOf(rule, groups)),
    ...soft404s(rules, catchAlls),
    ...rules
      .filter(({ code }) => TEMPORARY.includes(code))
      .map(({ source, code }) =>
        finding(
          "non-permanent",
          source,
          `'${source}' uses a ${code}, which tells search engines the move is temporary.`,
          "Change it to a 301 if the move is permanent.",
        ),
      ),
  ];
}

/** Returns the descriptions of all circles. Leaves out rules that lead to themselves. */
export function circlesOf(rules: readonly RedirectRule[], findings: readonly RedirectFinding[]): string[] {
  // `auditSource` reports these rules as loops too, so the kind alone doesn't tell them from real
  // circles.
  const own = new Set(
    rules.filter(({ source, destination }) => source === destination).map(({ source }) => source),
  );
  return findings
    .filter(({ kind, source }) => kind === "loop" && !own.has(source))
    .map(({ evidence }) => evidence);
}

function circleSentence(circle: readonly string[]): string {
  return `${listed(circle)} lead to each other.`;
}

function finding(kind: FindingKind, source: string, evidence: string, suggestion?: string): RedirectFinding {
  return { id: `${kind}:${source}`, kind, source, evidence, ...(suggestion && { suggestion }) };
}

/**
 * Expects all rules of one source. Rules that lead to themselves are reported in addition to a
 * duplicate or conflict.
 */
function auditSource(group: readonly RedirectRule[]): RedirectFinding[] {
  const [{ source } = { source: "" }] = group;
  const found = group
    .filter(({ destination }) => destination === source)
    .map(() =>
      finding("loop", source, `'${source}' redirects to itself, so the browser loops until it gives up.`),
    );
  if (group.length === 1) return found;
  const destinations = [...new Set(group.map(({ destination }) => destination))];
  if (destinations.length === 1) {
    const evidence = `'${source}' is listed ${group.length} times with the same destination.`;
    return [...found, finding("duplicate-source", source, evidence, "Keep one and delete the rest.")];
  }
  // An empty destination counts as a different one, but is left out of the examples because it has
  // nothing to show.
  const shown = destinations.filter(Boolean).slice(0, SHOWN_DESTINATIONS).join(", ");
  const evidence = `'${source}' has ${group.length} rules pointing at ${destinations.length} different destinations (${shown}). Which one wins depends on rule order.`;
  return [...found, finding("conflicting-source", source, evidence)];
}

function chainOf(
  { source, destination }: RedirectRule,
  groups: ReadonlyMap<string, readonly RedirectRule[]>,
): RedirectFinding[] {
  // A rule that leads to itself is already a loop, so it is skipped. Looks one rule ahead: with
  // "/a" to "/b" and "/b" to "/c", it suggests pointing "/a" at "/c".
  const [next] = (destination !== source && groups.get(destination)) || [];
  if (!next) return [];
  const evidence = `'${source}' redirects to '${destination}', which itself redirects to '${next.destination}'.`;
  // If the next rule has no destination, this is an empty string, which `finding` leaves out.
  const suggestion = next.destination && `Point '${source}' straight at '${next.destination}'.`;
  return [finding("chain", source, evidence, suggestion)];
}

function soft404s(rules: readonly RedirectRule[], catchAlls: readonly string[]): RedirectFinding[] {
  const pages = new Set(catchAlls.map(withoutTrailingSlashes));
  // The check for an empty destination has to stay, because `withoutTrailingSlashes` turns an
  // empty path into "/", which would make such a rule look like a redirect to the home page.
  return rules
    .filter(
      ({ source, destination }) =>
        destination !== "" &&
        pages.has(withoutTrailingSlashes(destination)) &&
        !HOME_PAGES.includes(withoutTrailingSlashes(source)),
    )
    .map(({ source, destination }) =>
      finding(
        "soft-404",
        source,
        `'${source}' redirects to '${destination}', a catch-all page. Google reads that as the content being gone and will not rank it, so this recovers nothing.`,
        "Point it at the closest specific page, or return 410 if there is genuinely no equivalent.",
      ),
    );
}

export function summariseIssues(findings: readonly RedirectFinding[]): IssueCounts {
  // Starts every kind at 0, so callers can read any count even if there are no findings.
  const counts: IssueCounts = {
    "soft-404": 0,
    loop: 0,
    chain: 0,
    "conflicting-source": 0,
    "duplicate-source": 0,
    "non-permanent": 0,
  };
  for (const { kind } of findings) counts[kind] += 1;
  return counts;
}

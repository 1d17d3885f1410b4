/*
 * Turns a user's decisions about redirect findings into a changed list of rules. Decisions are
 * built and stored by finding, but applied by source: each one is first checked against the
 * destinations that its source has now. The ones that no longer fit are returned as stale with a
 * reason, and the others leave one rule for their source, or none if it is deleted. Rules without
 * a valid decision pass through unchanged and in order.
 */
import { isGone, type RedirectRule } from "./rule.js";

export type DecisionAction = "redirect" | "gone" | "delete";

/** The user's decision about a finding. It also applies to the same source in later maps. */
export interface RedirectDecision {
  findingId: string;
  source: string;
  /** Empty unless the action is "redirect". */
  destination: string;
  action: DecisionAction;
  /** Whether the user typed the destination instead of choosing one from the map. */
  custom?: true;
  decidedAt: string;
}

/** A decision whose destination is written in the same way as those of the rules. */
export interface ComparableDecision extends RedirectDecision {
  /** The destination as the user typed it. */
  written?: string;
}

export interface DecidedRules {
  redirects: RedirectRule[];
  resolved: Pick<RedirectDecision, "source" | "destination" | "action">[];
  stale: (RedirectDecision & { reason: string })[];
}

const GONE = 410;
const PERMANENT = 301;

export function makeDecision(
  findingId: string,
  source: string,
  destination: string,
  decidedAt: string,
  action: DecisionAction = "redirect",
  custom = false,
): RedirectDecision {
  const isRedirect = action === "redirect";
  return {
    findingId,
    source,
    destination: isRedirect ? destination : "",
    action,
    ...(custom && isRedirect && { custom: true as const }),
    decidedAt,
  };
}

/**
 * Replaces by finding and appends at the end. The position matters, because `applyDecisions` lets
 * the last decision for a source win.
 */
export function upsertDecision(
  decisions: readonly RedirectDecision[],
  decision: RedirectDecision,
): RedirectDecision[] {
  return [...decisions.filter(({ findingId }) => findingId !== decision.findingId), decision];
}

export function applyDecisions(
  rules: readonly RedirectRule[],
  decisions: readonly ComparableDecision[],
): DecidedRules {
  const destinations = new Map<string, Set<string>>();
  for (const { source, destination } of rules) {
    const known = destinations.get(source) ?? new Set();
    // A source whose rules have no destination still gets an empty set, so that `whyStale` can
    // tell it from a source without rules.
    if (destination !== "") known.add(destination);
    destinations.set(source, known);
  }
  const stale: DecidedRules["stale"] = [];
  const valid = new Map<string, ComparableDecision>();
  // Building the map by source keeps only the last decision for each, even if they belong to
  // different findings.
  for (const decision of new Map(decisions.map((each) => [each.source, each])).values()) {
    const reason = whyStale(decision, destinations.get(decision.source));
    if (reason) stale.push({ ...decision, reason });
    else valid.set(decision.source, decision);
  }

  const resolved: DecidedRules["resolved"] = [];
  const settled = new Set<string>();
  const redirects = rules.flatMap((rule) => {
    const decision = valid.get(rule.source);
    if (!decision) return [rule];
    const { source, action, destination, custom, written = destination } = decision;
    // A plain redirect waits for the rule that already has the chosen destination: with /a to /b
    // and /a to /c, choosing /c drops the first rule and keeps the second with its id. Other
    // decisions take the first rule of the source.
    const isChosen = action !== "redirect" || custom || rule.destination === destination;
    if (settled.has(source) || !isChosen) return [];
    settled.add(source);
    resolved.push({ source, destination, action });
    if (action === "delete") return [];
    const { written: former, ...others } = rule;
    if (action === "gone") return [{ ...others, destination: "", code: GONE }];
    // A rule that was a 410 can't keep its code once it has a destination, so it becomes a 301.
    // Others keep theirs, such as a 302.
    const code = isGone(rule.code) ? PERMANENT : rule.code;
    return [{ ...others, destination, code, written: custom ? written : (former ?? destination) }];
  });
  return { redirects, resolved, stale };
}

function whyStale(
  { source, destination, action, custom }: RedirectDecision,
  destinations: ReadonlySet<string> | undefined,
): string | null {
  if (!destinations) {
    return action === "redirect"
      ? `'${source}' has no redirect any more, so this decision has nothing to apply to.`
      : `'${source}' has no redirect any more.`;
  }
  // Only a destination picked from the map can go out of date. The other decisions just need the
  // source to exist.
  if (action !== "redirect" || custom || destinations.has(destination)) return null;
  return `'${destination}' is no longer one of the destinations configured for '${source}'.`;
}

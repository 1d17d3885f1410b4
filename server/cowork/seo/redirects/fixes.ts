import type { RedirectFinding } from "./audit.js";
import { nextRules } from "./circles.js";
import type { RedirectRule } from "./rule.js";

export interface FixResult {
  redirects: RedirectRule[];
  /** The repairs, in the order of the rules. */
  applied: { source: string; what: string }[];
  /** What the user has to decide. */
  unresolved: RedirectFinding[];
}

/** Repairs problems that have only one solution. `findings` must belong to the same rules. */
export function applyRedirectFixes(
  rules: readonly RedirectRule[],
  findings: readonly RedirectFinding[],
): FixResult {
  const unresolved = findings.filter(({ kind }) => kind === "conflicting-source" || kind === "non-permanent");
  const conflicting = new Set(
    unresolved.filter(({ kind }) => kind === "conflicting-source").map(({ source }) => source),
  );
  const next = nextRules(rules, (source) => conflicting.has(source));
  const redirects: RedirectRule[] = [];
  const applied: FixResult["applied"] = [];
  const taken = new Set<string>();
  for (const rule of rules) {
    const { source, destination } = rule;
    if (destination !== "" && destination === source) {
      applied.push({ source, what: "Dropped: it redirected to itself." });
    } else if (conflicting.has(source)) redirects.push(rule);
    else if (taken.has(source)) applied.push({ source, what: "Removed a duplicate rule." });
    else {
      taken.add(source);
      const last = lastOfChain(rule, next);
      const end = last.destination;
      redirects.push(last === rule ? rule : { ...rule, destination: end, written: last.written ?? end });
      if (last !== rule)
        applied.push({ source, what: `Pointed straight at '${end}' instead of '${destination}'.` });
    }
  }
  return { redirects, applied, unresolved };
}

/**
 * Returns the last rule of a chain. If the chain leads into a circle, returns the rule itself, because a shortened
 * circle would look repaired.
 */
function lastOfChain(rule: RedirectRule, next: ReadonlyMap<string, RedirectRule>): RedirectRule {
  const visited = new Set([rule.source, rule.destination]);
  let last = rule;
  for (let hop = next.get(rule.destination); hop?.destination; hop = next.get(last.destination)) {
    if (visited.has(hop.destination)) return rule;
    visited.add(hop.destination);
    last = hop;
  }
  return last;
}

import type { RedirectRule } from "./rule.js";

/**
 * Returns the rule that applies to each address. Leaves out addresses for which the user still has to decide, and rules
 * that lead to themselves.
 */
export function nextRules(
  rules: readonly RedirectRule[],
  isOpen: (source: string) => boolean,
): Map<string, RedirectRule> {
  const next = new Map<string, RedirectRule>();
  for (const rule of rules) {
    const { source, destination } = rule;
    if (destination !== source && !isOpen(source) && !next.has(source)) next.set(source, rule);
  }
  return next;
}

/**
 * Finds addresses that lead to each other. Returns each circle once. They can't be repaired automatically, because only
 * the user knows where the visitors belong.
 */
export function findCircles(next: ReadonlyMap<string, RedirectRule>): string[][] {
  const circles: string[][] = [];
  const seen = new Set<string>();
  for (const start of next.keys()) {
    const way: string[] = [];
    let at: string | undefined = start;
    while (at !== undefined && next.has(at) && !seen.has(at)) {
      seen.add(at);
      way.push(at);
      at = next.get(at)?.destination;
    }
    const begins = at === undefined ? -1 : way.indexOf(at);
    if (begins !== -1) circles.push(way.slice(begins));
  }
  return circles;
}

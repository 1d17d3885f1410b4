import type { RedirectRule } from "./rule.js";

/** Where each address leads that has one answer. A rule that leads to itself is dropped, and leads nowhere. */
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

/** Addresses that lead to each other, each circle once: visitors get nowhere, and only a person knows where they belong. */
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

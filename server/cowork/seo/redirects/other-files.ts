import { listed } from "../../../../common/listed.js";
import { withoutEnd } from "../../../../common/without-end.js";
import { type OutcomeOf, outcomeOfRule } from "./outcome.js";
import type { ReadFile } from "./read-map.js";
import { type RedirectRule, takesPart } from "./rule.js";

const SHOWN_PAGES = 3;

/**
 * The lines that keep visitors from where they should get. A server follows these files before it asks the plugin, and
 * of two lines for one address the first.
 */
export function linesToChange(
  maps: readonly ReadFile[],
  host: string | null,
  outcomeOf: OutcomeOf,
): string[] {
  const rules = maps.flatMap(({ redirects }) => redirects.filter(takesPart));
  const first = new Map(rules.toReversed().map((rule) => [rule.source, rule]));
  const wrong = new Set<RedirectRule>();
  const endOf = (rule: RedirectRule) => outcomeOfRule(rule, host).end;

  /** By way of other pages it gets there, too. `next` gives the line that comes after. */
  const leadsTo = (end: string, rule: RedirectRule, next: (page: string) => RedirectRule | undefined) => {
    const visited = new Set([rule.source]);
    for (let at: RedirectRule | undefined = rule; at; at = next(at.destination)) {
      if (visited.has(at.destination)) return false;
      if (endOf(at) === end) return true;
      visited.add(at.destination);
      if (next(at.destination)) continue;
      const after = outcomeOf(at.destination);
      return after !== null && after !== "as it is" && after.end === end;
    }
    return false;
  };
  // First with all others as they should be, so that only the one to blame is named; then with those that stay, which
  // may lead to each other.
  const stays = (page: string) => {
    const rule = first.get(page);
    return rule && !wrong.has(rule) ? rule : undefined;
  };
  for (const next of [() => undefined, stays])
    for (const rule of rules) {
      const wanted = outcomeOf(rule.source);
      if (wanted !== "as it is" && !(wanted && leadsTo(wanted.end, rule, next))) wrong.add(rule);
    }
  return maps.flatMap(({ name, redirects, unreadable }) => [
    ...redirects
      .filter((rule) => wrong.has(rule))
      .map((rule) => {
        const wanted = outcomeOf(rule.source);
        const change = wanted && wanted !== "as it is" ? `should be ${wanted.end || "410"}` : "should go";
        return `${name}: ${rule.source} → ${endOf(rule) || "410"}, ${change}`;
      }),
    ...unreadable.map(({ line }) => `${name}: ${line} (could not be read)`),
  ]);
}

/** The lines that take pages of the export along, to another place than theirs: the plugin is never asked for these. */
export function linesTakingAlong(
  maps: readonly ReadFile[],
  host: string | null,
  pages: ReadonlySet<string>,
  outcomeOf: OutcomeOf,
): string[] {
  const lines = maps
    .flatMap(({ name, redirects }) => redirects.filter(takesPart).map((rule) => ({ ...rule, name })))
    .map((rule, at) => ({ ...rule, at, end: outcomeOfRule(rule, host).end }));
  const backwards = lines.toReversed();
  const own = new Map(backwards.map((line) => [line.source, line]));
  const above = new Map(backwards.flatMap((line) => (line.hasPagesBelow ? [[line.source, line]] : [])));
  const taken = new Map<(typeof lines)[number], string[]>();
  for (const page of above.size > 0 ? pages : []) {
    const wanted = outcomeOf(page);
    if (wanted === null || wanted === "as it is") continue;
    const [line] = [own.get(page), ...foldersOf(page).map((folder) => above.get(folder))]
      .filter((each) => each !== undefined)
      .sort((one, other) => one.at - other.at);
    if (!line || line.source === page) continue;
    const end = line.end && withoutEnd(line.end, "/") + page.slice(withoutEnd(line.source, "/").length);
    const next = outcomeOf(end);
    const isThere = end === wanted.end || (next !== null && next !== "as it is" && next.end === wanted.end);
    if (isThere) continue;
    const along = taken.get(line);
    if (along) along.push(page);
    else taken.set(line, [page]);
  }
  return [...taken].map(([{ name, source, end }, along]) => {
    const more = along.length - SHOWN_PAGES;
    const named = listed([...along.slice(0, SHOWN_PAGES), ...(more > 0 ? [`${more} more`] : [])]);
    return `${name}: ${source} → ${end || "410"}, also takes ${named} along`;
  });
}

/** "/a/b/c" lies in "/", "/a" and "/a/b". */
function foldersOf(page: string): string[] {
  const names = page.split("/").slice(0, -1);
  return names.map((_, at) => names.slice(0, at + 1).join("/") || "/");
}

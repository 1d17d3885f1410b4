import { listed } from "../../../../common/listed.js";
import { exactDestination, normaliseDestination } from "./normalise-url.js";
import type { OutcomeOf } from "./outcome.js";
import type { ReadFile } from "./read-map.js";
import { endsRewritesFor, type Line, linesOfFiles, type Step, stepOf } from "./server-lines.js";

const SHOWN_PAGES = 3;
/**
 * Follow at most this many redirects, like browsers do. Otherwise a folder that leads into itself would create new
 * addresses forever.
 */
const MAX_REDIRECTS = 20;

export interface JudgedFiles {
  /** Lines that lead visitors to the wrong page or nowhere, each with what the user should change. */
  toChange: string[];
  /** Whether all lines that could lead visitors elsewhere were read and tried. */
  areJudged: boolean;
}

interface Taken {
  line: Line;
  page: string;
  step: Step;
}

/**
 * Follows a visitor from each page, and finds the lines that lead to the wrong page. Rank Math can't correct them,
 * because the server applies these files first. Leaves out lines that only apply sometimes, because we can't know when.
 */
export function judgeOtherFiles(
  files: readonly ReadFile[],
  exportHost: string | null,
  pages: ReadonlySet<string>,
  outcomeOf: OutcomeOf,
): JudgedFiles {
  const host = exportHost ?? files.find(({ siteHost }) => siteHost !== null)?.siteHost ?? null;
  const { lines, linesFor } = linesOfFiles(files, host);
  let areJudged =
    files.every(({ unreadable }) => unreadable.length === 0) && lines.every(({ isReadable }) => isReadable);

  /** Returns the destination that a page should have. Null if it should have none, "open" if the user has to decide. */
  const decided = (page: string): Step | "open" | null => {
    const outcome = outcomeOf(page);
    if (!outcome || outcome === "as it is") return outcome && "open";
    return { end: exactDestination(outcome.end, host), page: normaliseDestination(outcome.end, host) };
  };

  const wrong = new Map<Line, Set<string>>();
  const known = new Map<string, Taken | null>();
  const find = (page: string): Taken | null => {
    let isPastRewrites = false;
    for (const line of linesFor(page)) {
      isPastRewrites ||= endsRewritesFor(line, page);
      if (line.rule.endsRewrites || (isPastRewrites && line.rule.pattern?.isRewrite)) continue;
      if (wrong.get(line)?.has(page)) {
        // Assume that the user corrects this line. It then leads visitors to the right page.
        if (line.source === page && decided(page)) return null;
        continue;
      }
      const step = stepOf(line, page, host);
      if (step && line.isCertain) return { line, page, step };
      if (step) areJudged = false;
    }
    return null;
  };
  /** Returns the line that redirects a page. Ignores lines that were already found to be wrong for it. */
  const takenFrom = (page: string): Taken | null => {
    if (!page.startsWith("/")) return null;
    const taken = known.get(page) ?? (known.has(page) ? null : find(page));
    known.set(page, taken);
    return taken;
  };

  /** Whether visitors reach the destination, possibly through other pages. */
  const leadsTo = (end: string, first: Step): boolean => {
    const visited = new Set<string>();
    for (let at: Step | undefined = first; at && !visited.has(at.page); at = takenFrom(at.page)?.step) {
      if (visited.size === MAX_REDIRECTS) return false;
      if (at.end === end) return true;
      const next = decided(at.page);
      if (next) return next !== "open" && next.end === end;
      visited.add(at.page);
    }
    return false;
  };

  const arrived = new Set<string>();
  /** Returns the redirect that keeps visitors of a page from reaching the right destination. Null if there is none. */
  const blameFor = (page: string): Taken | null => {
    const way = new Map<string, Taken | null>();
    let at = page;
    let start = page;
    let goal = decided(page);
    let isThere = goal === null;
    while (at && !arrived.has(at) && !way.has(at) && way.size < MAX_REDIRECTS) {
      if (isThere && at !== start && pages.has(at)) {
        // The visitors have arrived at a page with its own redirects. From here on, treat them as visitors of that
        // page.
        start = at;
        goal = decided(at);
        isThere = goal === null;
      }
      if (goal === "open") break;
      const taken = takenFrom(at);
      // If a page has moved together with its folder, its new address still counts as the right page.
      const isRight = goal && !isThere ? taken && leadsTo(goal.end, taken.step) : taken?.step.isMoved;
      if (taken && (!isRight || (isThere && at === start))) return taken;
      way.set(at, taken);
      const next = taken?.step ?? (isThere ? null : decided(at));
      if (!next || next === "open") break;
      isThere ||= next.end === goal?.end;
      at = next.page;
    }
    // If the redirects that the user decided on form a loop themselves, the lines in the server's files aren't to
    // blame.
    const isLost = way.has(at) || way.size === MAX_REDIRECTS;
    const circle = isLost ? [...way.values()].slice([...way.keys()].indexOf(at)) : [];
    const blamed = circle.find((taken) => {
      const own = taken && decided(taken.page);
      return taken && (!own || own === "open" || own.end !== taken.step.end);
    });
    if (blamed) return blamed;
    for (const passed of way.keys()) if (pages.has(passed)) arrived.add(passed);
    return null;
  };

  // Repeat this until nothing new is found, because a page may have seemed right only thanks to a line that was found
  // to be wrong later.
  for (let isNew = true; isNew; ) {
    isNew = false;
    arrived.clear();
    for (const page of pages)
      for (let taken = blameFor(page); taken; taken = blameFor(page)) {
        wrong.set(taken.line, (wrong.get(taken.line) ?? new Set()).add(taken.page));
        known.delete(taken.page);
        isNew = true;
      }
  }
  return {
    toChange: lines.flatMap((line) => {
      const from = wrong.get(line);
      return from ? [`${nameOf(line)}, ${changeOf(line, from, decided(line.source))}`] : [];
    }),
    areJudged,
  };
}

const nameOf = ({ file, source, target }: Line) => `${file}: ${source} → ${target || "410"}`;

function changeOf({ source }: Line, pages: ReadonlySet<string>, wanted: Step | "open" | null): string {
  const along = [...pages].filter((page) => page !== source);
  const more = along.length - SHOWN_PAGES;
  const named = listed([...along.slice(0, SHOWN_PAGES), ...(more > 0 ? [`${more} more`] : [])]);
  const change = wanted && wanted !== "open" ? `should be ${wanted.end || "410"}` : "should go";
  return [...(pages.has(source) ? [change] : []), ...(named ? [`also takes ${named} along`] : [])].join(", ");
}

import { listed } from "../../../../common/listed.js";
import { exactDestination, normaliseDestination } from "./normalise-url.js";
import type { OutcomeOf } from "./outcome.js";
import type { ReadFile } from "./read-map.js";
import { endsRewritesFor, type Line, linesOfFiles, type Step, stepOf } from "./server-lines.js";

const SHOWN_PAGES = 3;
/** A browser gives up then. A folder that leads into itself has a new address each time. */
const MOST_STEPS = 20;

export interface JudgedFiles {
  /** The lines that lead a visitor elsewhere than was decided, or nowhere. */
  toChange: string[];
  /** Whether all that could lead one elsewhere was read, and tried. */
  areJudged: boolean;
}

interface Taken {
  line: Line;
  page: string;
  step: Step;
}

/**
 * Sends a visitor to each page, and names the lines that keep one from where they should get. A server follows these
 * files before it asks the plugin. Lines that only sometimes apply are not named: nobody here can tell when.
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

  /** Null where nothing was decided, or that a page stays where it is. */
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
        // Once it is changed, it is the line that brings them there.
        if (line.source === page && decided(page)) return null;
        continue;
      }
      const step = stepOf(line, page, host);
      if (step && line.isCertain) return { line, page, step };
      if (step) areJudged = false;
    }
    return null;
  };
  /** What the server does with a page, without the lines that are wrong for it. */
  const takenFrom = (page: string): Taken | null => {
    if (!page.startsWith("/")) return null;
    const taken = known.get(page) ?? (known.has(page) ? null : find(page));
    known.set(page, taken);
    return taken;
  };

  /** By way of other pages a visitor gets there, too. */
  const leadsTo = (end: string, first: Step): boolean => {
    const visited = new Set<string>();
    for (let at: Step | undefined = first; at && !visited.has(at.page); at = takenFrom(at.page)?.step) {
      if (visited.size === MOST_STEPS) return false;
      if (at.end === end) return true;
      const next = decided(at.page);
      if (next) return next !== "open" && next.end === end;
      visited.add(at.page);
    }
    return false;
  };

  const arrived = new Set<string>();
  /** The line to blame when the visitor of a page doesn't get where it was decided. */
  const blameFor = (page: string): Taken | null => {
    const way = new Map<string, Taken | null>();
    let at = page;
    let start = page;
    let goal = decided(page);
    let isThere = goal === null;
    while (at && !arrived.has(at) && !way.has(at) && way.size < MOST_STEPS) {
      if (isThere && at !== start && pages.has(at)) {
        // From here they are a visitor of that page.
        start = at;
        goal = decided(at);
        isThere = goal === null;
      }
      if (goal === "open") break;
      const taken = takenFrom(at);
      // A folder that has moved takes its pages along, and they are still the ones that were meant.
      const isRight = goal && !isThere ? taken && leadsTo(goal.end, taken.step) : taken?.step.isMoved;
      if (taken && (!isRight || (isThere && at === start))) return taken;
      way.set(at, taken);
      const next = taken?.step ?? (isThere ? null : decided(at));
      if (!next || next === "open") break;
      isThere ||= next.end === goal?.end;
      at = next.page;
    }
    // Decisions that lead in a circle are none of these lines' making.
    const isLost = way.has(at) || way.size === MOST_STEPS;
    const circle = isLost ? [...way.values()].slice([...way.keys()].indexOf(at)) : [];
    const blamed = circle.find((taken) => {
      const own = taken && decided(taken.page);
      return taken && (!own || own === "open" || own.end !== taken.step.end);
    });
    if (blamed) return blamed;
    for (const passed of way.keys()) if (pages.has(passed)) arrived.add(passed);
    return null;
  };

  // Others may have come by way of a line that turns out to be wrong.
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

import { docPages, resolveHelpRef } from "./doc-pages.js";

export interface Rect {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** An area of the screen that the manual explains. */
export interface HelpMark extends Rect {
  ref: string;
  heading: string;
}

/** These marks are in each row of a list. Only the first visible one is outlined. */
const FIRST_ONLY = new Set([
  "home#card",
  "home#join",
  "home#expand",
  "board#status",
  "emails#email",
  "reviews#actions",
  "reviews#merge",
]);

/** Returns the areas to outline, as they are now. */
export function measureHelpMarks(isOnTop: (element: Element) => boolean): HelpMark[] {
  const found = new Map<string, HTMLElement[]>();
  for (const element of document.querySelectorAll<HTMLElement>("[data-help]")) {
    const ref = element.dataset.help ?? "";
    const others = found.get(ref);
    if (others) others.push(element);
    else found.set(ref, [element]);
  }
  return [...found.keys()].sort(inOrder).flatMap((ref) => {
    const text = resolveHelpRef(ref);
    const area = text && areaOf(found.get(ref) ?? [], FIRST_ONLY.has(ref), isOnTop);
    return area ? { ref, heading: text.section.heading, ...area } : [];
  });
}

/** Returns the area that a mark's elements cover. Null if none of it is visible. */
function areaOf(
  elements: readonly HTMLElement[],
  isFirstOnly: boolean,
  isOnTop: (element: Element) => boolean,
): Rect | null {
  const shown = elements.find(isOnTop);
  if (!shown) return null;
  const rects = (isFirstOnly ? [shown] : elements)
    .map((element) => element.getBoundingClientRect())
    .filter(({ width }) => width > 0);
  const area = {
    left: Math.min(...rects.map(({ left }) => left)),
    top: Math.min(...rects.map(({ top }) => top)),
    right: Math.max(...rects.map(({ right }) => right)),
    bottom: Math.max(...rects.map(({ bottom }) => bottom)),
  };
  return area.bottom < 0 || area.top > window.innerHeight ? null : area;
}

/** Sorts whole screens first, then their parts in the manual's order. */
function inOrder(a: string, b: string): number {
  return rankOf(a) - rankOf(b);
}

function rankOf(ref: string): number {
  const [page, id] = ref.split("#");
  const pageRank = docPages.findIndex((doc) => doc.page === page);
  if (id === undefined) return pageRank;
  const sectionRank = docPages[pageRank]?.sections.findIndex((section) => section.id === id) ?? 0;
  return 1000 * (pageRank + 1) + sectionRank;
}

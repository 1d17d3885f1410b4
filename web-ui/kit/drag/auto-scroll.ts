/**
 * During a drag, an element scrolls while the pointer is closer to its edge than this. The distance is shorter in small
 * elements.
 */
const EDGE_PX = 48;
const FASTEST_PX = 16;

/** Returns how far to scroll in one frame: farther the closer `position` is to an edge, and negative near the start. */
export function scrollStep(position: number, start: number, end: number): number {
  const edge = Math.min(EDGE_PX, (end - start) / 4);
  const share = (distance: number) => Math.min(1, Math.max(0, 1 - distance / edge));
  return Math.round((share(end - position) - share(position - start)) * FASTEST_PX);
}

/** Scrolls everything scrollable under the pointer by one frame's step. Returns whether anything moved. */
export function scrollUnder(point: { x: number; y: number }): boolean {
  let hasMoved = false;
  const under = document.elementFromPoint(point.x, point.y);
  for (let element = under; element; element = element.parentElement) {
    const { overflowX, overflowY } = getComputedStyle(element);
    const box = element.getBoundingClientRect();
    const left = isScroller(overflowX) ? scrollStep(point.x, box.left, box.right) : 0;
    const top = isScroller(overflowY) ? scrollStep(point.y, box.top, box.bottom) : 0;
    if (left === 0 && top === 0) continue;
    const before = element.scrollLeft + element.scrollTop;
    element.scrollBy({ left, top, behavior: "instant" });
    hasMoved ||= element.scrollLeft + element.scrollTop !== before;
  }
  return hasMoved;
}

function isScroller(overflow: string): boolean {
  return overflow === "auto" || overflow === "scroll";
}

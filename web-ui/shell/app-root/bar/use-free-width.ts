import { type RefObject, useLayoutEffect, useState } from "react";

/** What can be cut is asked for no more than this. */
const MIN_CUT_WIDTH_REM = 6;

/**
 * The width, in rem, that the other items of a flex row leave to one of them. Measured when the row or another item
 * changes; the item itself is not watched, since its size follows from the answer.
 */
export function useFreeWidth(item: RefObject<HTMLElement | null>): number {
  const [free, setFree] = useState(0);
  useLayoutEffect(() => {
    const element = item.current;
    const row = element?.parentElement;
    if (!element || !row) return;
    const measure = () => setFree(freeWidth(row, element));
    const sizes = new ResizeObserver(measure);
    const watch = () => {
      sizes.disconnect();
      sizes.observe(row);
      for (const other of row.children) if (other !== element) sizes.observe(other);
    };
    watch();
    // Of something that is cut off, a new text changes no size.
    const contents = new MutationObserver((changes) => {
      if (changes.every(({ target }) => element.contains(target))) return;
      watch();
      measure();
    });
    contents.observe(row, { childList: true, characterData: true, subtree: true });
    measure();
    return () => {
      sizes.disconnect();
      contents.disconnect();
    };
  }, [item]);
  return free;
}

function freeWidth(row: HTMLElement, item: HTMLElement): number {
  const remPx = Number.parseFloat(getComputedStyle(document.documentElement).fontSize);
  const { paddingLeft, paddingRight, columnGap } = getComputedStyle(row);
  const others = [...row.children].filter((other) => other !== item && isInRow(other));
  const taken = others.map((other) => widthOf(other, MIN_CUT_WIDTH_REM * remPx) + px(columnGap));
  const inner = row.clientWidth - px(paddingLeft) - px(paddingRight);
  // Whole pixels, so that nothing is drawn again for a fraction.
  return Math.floor(taken.reduce((left, width) => left - width, inner)) / remPx;
}

function isInRow(element: Element): boolean {
  const { position, display } = getComputedStyle(element);
  return position !== "absolute" && position !== "fixed" && display !== "none";
}

/** Cut texts in an item count as far as they may be cut, whatever they have now. */
function widthOf(item: Element, minCutPx: number): number {
  const texts = [item, ...item.querySelectorAll("*")].filter(
    (element) => getComputedStyle(element).textOverflow === "ellipsis",
  );
  const width = item.getBoundingClientRect().width;
  return texts.reduce((sum, text) => sum - text.clientWidth + Math.min(text.scrollWidth, minCutPx), width);
}

function px(length: string): number {
  return Number.parseFloat(length) || 0;
}

import { type RefObject, useLayoutEffect, useState } from "react";

/** If an item is a text that can be truncated, at most this width is kept free for it. */
const MIN_CUT_WIDTH_REM = 6;

/**
 * Returns the width, in rem, that the other items of a flex row leave for `item`. Measures again when the row or
 * another item changes. `item` itself isn't watched, because its size depends on the result.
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
    // A new text doesn't change the size of a truncated element, so the `ResizeObserver` misses it.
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
  // Rounds to whole pixels, so that a fraction doesn't cause another render.
  return Math.floor(taken.reduce((left, width) => left - width, inner)) / remPx;
}

function isInRow(element: Element): boolean {
  const { position, display } = getComputedStyle(element);
  return position !== "absolute" && position !== "fixed" && display !== "none";
}

/**
 * Returns the width that an item needs to show everything. If the item itself is a text that can be truncated, returns
 * at most `minCutPx`.
 */
function widthOf(item: Element, minCutPx: number): number {
  if (isCut(item)) return Math.min(item.scrollWidth, minCutPx);
  const parts = [...item.querySelectorAll("*")];
  const missing = parts.map((part) => {
    if (isCut(part)) return part.scrollWidth - part.clientWidth;
    return getComputedStyle(part).flexWrap === "wrap" ? lineWidth(part) - part.clientWidth : 0;
  });
  return missing.reduce((sum, width) => sum + width, item.getBoundingClientRect().width);
}

function isCut(element: Element): boolean {
  return getComputedStyle(element).textOverflow === "ellipsis";
}

/** Returns the width that the children need in a single line. */
function lineWidth(list: Element): number {
  const gap = px(getComputedStyle(list).columnGap);
  const widths = [...list.children].map((child) => child.getBoundingClientRect().width + gap);
  return widths.reduce((sum, width) => sum + width, -gap);
}

function px(length: string): number {
  return Number.parseFloat(length) || 0;
}

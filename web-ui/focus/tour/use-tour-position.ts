import { type RefObject, useLayoutEffect, useState } from "react";
import { type Box, placeTourCard, type Size, spotlightOf } from "./place-tour-card.js";

export interface TourPosition {
  card: { top: number; left: number };
  /** The highlighted area. Null if no element is highlighted. */
  spotlight: Box | null;
}

export function anchorElement(anchor: string | undefined): HTMLElement | null {
  return anchor ? document.querySelector<HTMLElement>(`[data-tour="${anchor}"]`) : null;
}

/**
 * Returns the positions of the tour's card and of the highlighted area. Updates them on every frame, because the
 * element may appear late, move with its panel, or disappear with its tab.
 */
export function useTourPosition(
  anchor: string | undefined,
  card: RefObject<HTMLElement | null>,
): TourPosition {
  const [position, setPosition] = useState<TourPosition>({ card: { top: 0, left: 0 }, spotlight: null });
  useLayoutEffect(() => {
    let isFound = false;
    let frame = 0;
    let last = "";
    const follow = () => {
      frame = requestAnimationFrame(follow);
      const element = anchorElement(anchor);
      const box = element && boxOf(element);
      if (element && box && !isFound) {
        isFound = true;
        if (isScrolledOut(element, box)) scrollTo(element);
      }
      const view = { width: window.innerWidth, height: window.innerHeight };
      const size = { width: card.current?.offsetWidth ?? 0, height: card.current?.offsetHeight ?? 0 };
      const next = placeAll(box, view, size);
      const text = JSON.stringify(next);
      if (text !== last) setPosition(next);
      last = text;
    };
    follow();
    return () => cancelAnimationFrame(frame);
  }, [anchor, card]);
  return position;
}

function placeAll(box: Box | null, view: Size, card: Size): TourPosition {
  return { card: placeTourCard(box, view, card), spotlight: box && spotlightOf(box, view) };
}

/** Returns the element's position in whole pixels. Null if it is hidden. */
function boxOf(element: Element): Box | null {
  const { top, left, width, height } = element.getBoundingClientRect();
  if (width === 0 || height === 0) return null;
  return {
    top: Math.round(top),
    left: Math.round(left),
    width: Math.round(width),
    height: Math.round(height),
  };
}

/**
 * Whether the element is scrolled out of the window or of a panel. For a tall element, it is enough if a good part is
 * visible.
 */
function isScrolledOut(element: Element, box: Box): boolean {
  let top = Math.max(0, box.top);
  let bottom = Math.min(window.innerHeight, box.top + box.height);
  for (let around = element.parentElement; around; around = around.parentElement) {
    if (getComputedStyle(around).overflowY === "visible") continue;
    const outer = around.getBoundingClientRect();
    top = Math.max(top, Math.floor(outer.top));
    bottom = Math.min(bottom, Math.ceil(outer.bottom));
  }
  return bottom - top < Math.min(box.height, window.innerHeight / 3);
}

function scrollTo(element: Element): void {
  const isStill = matchMedia("(prefers-reduced-motion: reduce)").matches;
  element.scrollIntoView({ block: "center", behavior: isStill ? "instant" : "smooth" });
}

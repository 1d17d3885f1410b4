import type { Rect } from "./measure-help-marks.js";

const MARGIN = 8;
const GAP = 12;

interface Size {
  width: number;
  height: number;
}

export interface TooltipPosition {
  left: number;
  top: number;
  width: number;
  maxHeight: number;
  /** Whether the text is above the area. A short text must then be at the bottom of its space, next to the area. */
  isAbove: boolean;
}

/**
 * Places a text to the right of the area that it explains. If there isn't enough space, places it to the left, below or
 * above.
 */
export function placeHelpTooltip(rect: Rect, window: Size): TooltipPosition {
  const width = Math.min(360, window.width - 2 * MARGIN);
  const maxHeight = Math.min(420, 0.6 * window.height);
  const lowest = window.height - maxHeight - MARGIN;
  const beside = { top: Math.max(MARGIN, Math.min(rect.top, lowest)), width, maxHeight, isAbove: false };
  if (rect.right + GAP + width <= window.width - MARGIN) return { ...beside, left: rect.right + GAP };
  if (rect.left - GAP - width >= MARGIN) return { ...beside, left: rect.left - GAP - width };
  const left = Math.max(MARGIN, Math.min(rect.left, window.width - width - MARGIN));
  const below = rect.bottom + GAP;
  if (below <= lowest) return { left, top: below, width, maxHeight, isAbove: false };
  return { left, top: Math.max(MARGIN, rect.top - GAP - maxHeight), width, maxHeight, isAbove: true };
}

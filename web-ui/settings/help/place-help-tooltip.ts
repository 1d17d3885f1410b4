import type { Rect } from "./measure-help-marks.js";

const MARGIN = 8;
const GAP = 12;

interface Size {
  width: number;
  height: number;
}

export interface TooltipPlace {
  left: number;
  top: number;
  width: number;
  maxHeight: number;
  /** A short text then stands at the lower end of its room, beside what it explains. */
  isAbove: boolean;
}

/** Right of what it explains, else left, else below, else above. */
export function placeHelpTooltip(rect: Rect, window: Size): TooltipPlace {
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

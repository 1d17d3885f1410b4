export interface Size {
  width: number;
  height: number;
}

export interface Box extends Size {
  top: number;
  left: number;
}

const GAP_PX = 12;
const EDGE_PX = 8;

/**
 * Places the card next to the highlighted element, or below or above it if there isn't enough room. Without an element,
 * the card is in the middle.
 */
export function placeTourCard(anchor: Box | null, view: Size, card: Size): { top: number; left: number } {
  if (!anchor) return { top: (view.height - card.height) / 2, left: (view.width - card.width) / 2 };
  const clamp = (value: number, most: number) => Math.max(EDGE_PX, Math.min(value, most - EDGE_PX));
  const top = (wanted: number) => clamp(wanted, view.height - card.height);
  const right = anchor.left + anchor.width + GAP_PX;
  if (right + card.width <= view.width) return { top: top(anchor.top), left: right };
  const left = anchor.left - GAP_PX - card.width;
  if (left >= 0) return { top: top(anchor.top), left };
  const below = anchor.top + anchor.height + GAP_PX;
  const above = anchor.top - GAP_PX - card.height;
  const isOver = below + card.height > view.height - EDGE_PX && above >= EDGE_PX;
  return { top: top(isOver ? above : below), left: clamp(anchor.left, view.width - card.width) };
}

const HALO_PX = 6;

/** Returns the area of the element with a margin around it, clipped to the window. */
export function spotlightOf(anchor: Box, view: Size): Box {
  const top = Math.max(0, anchor.top - HALO_PX);
  const left = Math.max(0, anchor.left - HALO_PX);
  const bottom = Math.min(view.height, anchor.top + anchor.height + HALO_PX);
  const right = Math.min(view.width, anchor.left + anchor.width + HALO_PX);
  return { top, left, width: Math.max(0, right - left), height: Math.max(0, bottom - top) };
}

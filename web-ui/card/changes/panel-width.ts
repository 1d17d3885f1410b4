/* All widths are in pixels at the interface's normal scale. */

export const MIN_WIDTH_PX = 250;
export const MAX_WIDTH_PX = 800;
export const START_WIDTH_PX = 400;
const REM_PX = 16;

/** Returns the panel's new width. The panel is at the right edge, so moving the pointer to the left makes it wider. */
export function widthAfterMove(startWidth: number, movedRight: number, scale = 1): number {
  return Math.min(MAX_WIDTH_PX, Math.max(MIN_WIDTH_PX, startWidth - movedRight / scale));
}

export function widthInRem(width: number): string {
  return `${width / REM_PX}rem`;
}

interface Box {
  left: number;
  right: number;
  top: number;
  bottom: number;
}

export interface FloatingPreference {
  /** The edge of the trigger that the panel is aligned with; "stretch" means both. */
  align: "left" | "right" | "stretch";
  placement: "below" | "above";
  /** The height that the panel needs. If there is less room, it may open on the other side. */
  height: number;
  /** The panel's own width, which is needed to keep it inside the window. */
  width: number;
}

export interface FloatingPosition {
  left: number;
  top?: number;
  bottom?: number;
  width?: number;
  maxHeight: number;
}

const GAP_PX = 4;
const MARGIN_PX = 8;

/**
 * Returns a panel's position in the window, next to its trigger. If there isn't enough room on the preferred side, uses
 * the other side if that has more.
 */
export function placeFloating(
  trigger: Box,
  view: { width: number; height: number },
  preferred: FloatingPreference,
): FloatingPosition {
  const below = view.height - trigger.bottom;
  const above = trigger.top;
  const [wished, other] = preferred.placement === "below" ? [below, above] : [above, below];
  const isTurned = wished < preferred.height && other > wished;
  const isBelow = (preferred.placement === "below") !== isTurned;

  const width = preferred.align === "stretch" ? trigger.right - trigger.left : preferred.width;
  const preferredLeft = preferred.align === "right" ? trigger.right - width : trigger.left;
  const left = Math.max(MARGIN_PX, Math.min(preferredLeft, view.width - width - MARGIN_PX));
  return {
    left: preferred.align === "stretch" ? trigger.left : left,
    ...(isBelow ? { top: trigger.bottom + GAP_PX } : { bottom: view.height - trigger.top + GAP_PX }),
    ...(preferred.align === "stretch" && { width }),
    maxHeight: Math.max(0, (isBelow ? below : above) - GAP_PX - MARGIN_PX),
  };
}

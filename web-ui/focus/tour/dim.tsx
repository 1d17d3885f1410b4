import type { Box } from "./place-tour-card.js";

/**
 * Darkens everything except the highlighted element, and blocks clicks outside of it. If no element is highlighted,
 * darkens the whole page without blocking clicks.
 */
export function Dim({ spotlight }: { spotlight: Box | null }) {
  if (!spotlight)
    return <div aria-hidden="true" className="pointer-events-none fixed inset-0 z-tour bg-scrim" />;
  const { top, left, width, height } = spotlight;
  const sides = {
    above: { top: 0, left: 0, right: 0, height: top },
    below: { top: top + height, left: 0, right: 0, bottom: 0 },
    left: { top, left: 0, width: left, height },
    right: { top, left: left + width, right: 0, height },
  };
  return Object.entries(sides).map(([side, style]) => (
    <div key={side} aria-hidden="true" style={style} className="fixed z-tour bg-scrim" />
  ));
}

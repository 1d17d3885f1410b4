/*
 * Checks each side that a tooltip can go to, and the limit at the window's bottom edge.
 */
import { expect, it } from "vitest";
import { placeHelpTooltip } from "./place-help-tooltip.js";

const wide = { width: 1280, height: 800 };
const narrow = { width: 500, height: 800 };
const rect = (left: number, top: number, width = 100, height = 40) => ({
  left,
  top,
  right: left + width,
  bottom: top + height,
});

// The wide window allows a width of 360 and a height of 420, so the top is held at 800 - 420 - 8 =
// 372.
it.each([
  ["right of it", rect(100, 50), wide, { left: 212, top: 50 }],
  ["held in the window", rect(100, 780), wide, { left: 212, top: 372 }],
  ["left of it near the right edge", rect(1100, 50), wide, { left: 728, top: 50 }],
  ["below it in a narrow window", rect(100, 50), narrow, { left: 100, top: 102, isAbove: false }],
  ["above it if there is no room below", rect(100, 600), narrow, { left: 100, top: 168, isAbove: true }],
])("places a text %s", (_, area, window, expected) => {
  expect(placeHelpTooltip(area, window)).toMatchObject(expected);
});

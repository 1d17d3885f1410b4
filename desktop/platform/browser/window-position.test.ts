/*
 * Checks fitInto against one screen: a window that fits and is visible enough keeps its bounds,
 * any other is centred and shrunk if needed.
 */
import { expect, it } from "vitest";
import { fitInto } from "./window-position.js";

const laptop = { left: 0, top: 25, width: 1366, height: 743 };
const positionAt = (left: number, top: number, width = 1000, height = 600, isMaximized = false) => ({
  ...{ left, top, width, height, isMaximized },
});

// A moved window of 1000 by 600 gets left (1366 - 1000) / 2 = 183 and top 25 + round((743 - 600) /
// 3) = 73.
it.each([
  ["as it was", positionAt(120, 80), positionAt(120, 80)],
  ["as it was, when somebody has pushed it half aside", positionAt(-700, 400), positionAt(-700, 400)],
  ["into the middle from a screen that is gone", positionAt(2400, 300), positionAt(183, 73)],
  ["down from under the system's bar", positionAt(120, -40), positionAt(183, 73)],
  [
    "whole, when the screen has become too small",
    positionAt(0, 25, 1440, 900),
    positionAt(24, 57, 1318, 695, true),
  ],
  [
    "maximised, with a position to return to",
    positionAt(-1920, 0, 1000, 600, true),
    positionAt(183, 73, 1000, 600, true),
  ],
])("restores a window %s", (_, kept, shown) => {
  expect(fitInto(laptop, kept)).toEqual(shown);
});

import { expect, it } from "vitest";
import { fitInto } from "./window-position.js";

const laptop = { left: 0, top: 25, width: 1366, height: 743 };
const place = (left: number, top: number, width = 1000, height = 600, isMaximized = false) => ({
  ...{ left, top, width, height, isMaximized },
});

it.each([
  ["as it was", place(120, 80), place(120, 80)],
  ["as it was, when somebody has pushed it half aside", place(-700, 400), place(-700, 400)],
  ["into the middle from a screen that is gone", place(2400, 300), place(183, 73)],
  ["down from under the system's bar", place(120, -40), place(183, 73)],
  ["whole, when the screen has become too small", place(0, 25, 1440, 900), place(24, 57, 1318, 695, true)],
  ["maximised, with a place to return to", place(-1920, 0, 1000, 600, true), place(183, 73, 1000, 600, true)],
])("restores a window %s", (_, kept, shown) => {
  expect(fitInto(laptop, kept)).toEqual(shown);
});

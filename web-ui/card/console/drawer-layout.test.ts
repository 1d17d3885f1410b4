/*
 * Checks the drawers' sizes and positions, and how stored text is read.
 */
import { expect, it } from "vitest";
import { layoutUtilityDrawers, readOpenDrawers } from "./drawer-layout.js";

// Second drawer in the first row: (600 - 32 - 16) / 2 = 276 wide, at 16 + 276 + 16 = 308.
it.each([
  [600, 2, 276, [16, 308]],
  [2000, 2, 440, [552, 1008]],
  [600, 1, 440, [80]],
  [30, 2, 0, [7, 23]],
])("divides %i pixels between %i drawers of %i each", (width, count, each, lefts) => {
  expect(layoutUtilityDrawers({ width, height: 100 }, count)).toEqual({ width: each, height: 70, lefts });
});

it("keeps drawers within a low panel", () => {
  // 70% would be 70, but only 100 - 36 = 64 remain.
  expect(layoutUtilityDrawers({ width: 600, height: 100 }, 1, 36).height).toBe(64);
});

it.each([
  [null, []],
  ["{", []],
  ['"notes"', []],
  ['["clip","x","notes","clip"]', ["notes", "clip"]],
])("reads the open drawers from %s", (text, open) => {
  expect(readOpenDrawers(text)).toEqual(open);
});

/*
 * Checks how rows are moved and sorted, and which days are accepted as a chip's last day.
 */
import { expect, it } from "vitest";
import { inOrder, reorderWithin } from "./chip-order.js";
import { canEndOn } from "./wind-down-day.js";

// In the first case the shown rows a, b become b, a. They fill the places of a and b in the whole
// list, and x stays between them.
it.each([
  ["up past a hidden row", ["a", "x", "b"], ["a", "b"], "b", -1, ["b", "x", "a"]],
  ["down", ["a", "b", "c"], ["a", "b", "c"], "a", 1, ["b", "a", "c"]],
  ["up from the top", ["x", "a"], ["a"], "a", -1, null],
  ["down from the end", ["a", "x"], ["a"], "a", 1, null],
  ["a row that is gone", ["a"], ["a"], "b", -1, null],
] as const)("moves a row: %s", (_, all, shown, id, by, order) => {
  expect(reorderWithin(all, shown, id, by)).toEqual(order);
});

// The ids get the sort orders 3, 1 and 2, which gives b, a, new. With an order of two ids, "new"
// gets position 2, after both.
it("sorts rows as the pickers do, and puts rows that a new order doesn't name last", () => {
  const rows = ["new", "b", "a"].map((id, at) => ({ id, sortOrder: [3, 1, 2][at] }));
  const idsIn = (order: string[] | null) => inOrder(rows, order).map(({ id }) => id);
  expect([idsIn(null), idsIn(["a", "b"])]).toEqual([
    ["b", "a", "new"],
    ["a", "b", "new"],
  ]);
});

it.each([
  ["2026-09-30", true],
  ["2026-10-01", true],
  ["2026-09-29", false],
  ["0026-12-31", false],
  ["", false],
])("accepts %j as a chip's last day: %j", (day, can) => {
  expect(canEndOn(day, new Date("2026-09-30T23:30:00Z"))).toBe(can);
});

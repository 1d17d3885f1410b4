/*
 * Checks that ages are rounded down, so that 5400 seconds are one hour, and that incomplete rows
 * get defaults or are dropped.
 */
import { expect, it } from "vitest";
import { librariesOf, libraryAge } from "./libraries.js";

it.each([
  [-5, "0s ago"],
  [59, "59s ago"],
  [5400, "1h ago"],
  [172_800, "2d ago"],
])("%i seconds are %s", (seconds, text) => {
  expect(libraryAge(0, seconds * 1000)).toBe(text);
});

it("uses defaults for fields that the cloud leaves out", () => {
  expect(librariesOf([{ id: "npm/next", status: "indexing" }, { status: "ready" }, null])).toEqual([
    { id: "npm/next", status: "indexing", error: null, chunkCount: 0, updatedAt: null },
  ]);
});

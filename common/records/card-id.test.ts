/*
 * Checks the form of random card ids, and uses scripted generators to check how the search for a
 * free one ends.
 */
import { expect, it } from "vitest";
import { generateCardId, generateUniqueCardId } from "./card-id.js";

it("generates ids of 5 hex characters, including leading zeros", () => {
  const ids = Array.from({ length: 200 }, generateCardId);
  expect(ids.filter((id) => !/^[0-9a-f]{5}$/.test(id))).toEqual([]);
  // Five hex characters give 1,048,576 ids, so a repeat among 200 draws is rare but possible. Up
  // to nine are tolerated.
  expect(new Set(ids).size).toBeGreaterThan(190);
});

it("draws again if an id is taken, and gives up after 50 attempts", () => {
  const answers = ["aaaaa", "aaaaa", "bbbbb"];
  expect(generateUniqueCardId(new Set(["aaaaa"]), 50, () => answers.shift() ?? "")).toBe("bbbbb");
  let calls = 0;
  const alwaysTaken = () => {
    calls++;
    return "aaaaa";
  };
  // Passing undefined selects the default of 50 attempts.
  expect(() => generateUniqueCardId(new Set(["aaaaa"]), undefined, alwaysTaken)).toThrow(
    "generateUniqueCardId: could not find a free card id after 50 attempts",
  );
  expect(calls).toBe(50);
});

import { expect, it } from "vitest";
import { generateCardId, generateUniqueCardId } from "./card-id.js";

it("card ids are 5 hex characters, leading zeros included", () => {
  const ids = Array.from({ length: 200 }, generateCardId);
  expect(ids.filter((id) => !/^[0-9a-f]{5}$/.test(id))).toEqual([]);
  expect(new Set(ids).size).toBeGreaterThan(190);
});

it("a taken id is drawn again, but not for ever", () => {
  const answers = ["aaaaa", "aaaaa", "bbbbb"];
  expect(generateUniqueCardId(new Set(["aaaaa"]), 50, () => answers.shift() ?? "")).toBe("bbbbb");
  let calls = 0;
  const alwaysTaken = () => {
    calls++;
    return "aaaaa";
  };
  expect(() => generateUniqueCardId(new Set(["aaaaa"]), undefined, alwaysTaken)).toThrow(
    "generateUniqueCardId: could not find a free card id after 50 attempts",
  );
  expect(calls).toBe(50);
});

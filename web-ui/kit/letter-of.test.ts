/*
 * Checks that a Latin letter the key writes wins over its position, and that `code` decides for
 * other characters.
 */
import { expect, it } from "vitest";
import { letterOf } from "./letter-of.js";

it.each([
  ["an English keyboard", { key: "P", code: "KeyP" }, "p"],
  ["a keyboard with other positions", { key: "p", code: "KeyR" }, "p"],
  ["a Russian keyboard", { key: "з", code: "KeyP" }, "p"],
  ["the Option key of a Mac", { key: "¬", code: "KeyL" }, "l"],
])("returns the letter of a key on %s", (_, key, letter) => {
  expect(letterOf(key)).toBe(letter);
});

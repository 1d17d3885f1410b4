/*
 * Checks that plainCall answers a bare command itself, and leaves one with `--help` or arguments
 * to the parser.
 */
import { expect, it } from "vitest";
import { plainCall } from "./plain-call.js";

it.each([
  ["quellan logout", ["quellan", "logout"], "quellan logout"],
  ["the help of a command that would sign the user out", ["quellan", "logout", "--help"], undefined],
  ["a command with arguments", ["task", "site"], undefined],
])("leaves to the parser all but plain commands: %s", (_, words, path) => {
  expect(plainCall(words)?.row.path).toBe(path);
});

/*
 * Checks that names quoted by git come back exact, and that unquoted ones or a lone quote stay
 * unchanged.
 */
import { expect, it } from "vitest";
import { unquoteGitPath } from "./git-path.js";

it.each([
  ["plain\\a", "plain\\a"],
  ['"gr\\303\\266\\303\\237e.txt"', "größe.txt"],
  ['"a\\tb\\"c\\"\\\\d\\ne"', 'a\tb"c"\\d\ne'],
  ['"ä b\\001"', "ä b\u0001"],
  ['"', '"'],
])("reads %s", (quoted, expected) => {
  expect(unquoteGitPath(quoted)).toBe(expected);
});

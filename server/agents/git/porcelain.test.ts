import { describe, expect, it } from "vitest";
import { unmergedPaths, unquoteGitPath } from "./porcelain.js";

describe("unquoteGitPath", () => {
  it.each([
    ["plain\\a", "plain\\a"],
    ['"gr\\303\\266\\303\\237e.txt"', "größe.txt"],
    ['"a\\tb\\"c\\"\\\\d\\ne"', 'a\tb"c"\\d\ne'],
    ['"ä b\\001"', "ä b\u0001"],
    ['"', '"'],
  ])("reads %s", (quoted, expected) => {
    expect(unquoteGitPath(quoted)).toBe(expected);
  });
});

describe("unmergedPaths", () => {
  it("takes no former name for a state", () => {
    expect(unmergedPaths("R  new\0UU old\0UU a b\0AA c\0 M d\0")).toEqual(["a b", "c"]);
  });
});

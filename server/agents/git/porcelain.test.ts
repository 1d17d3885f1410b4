import { describe, expect, it } from "vitest";
import { parsePorcelainPaths, unmergedPaths, unquoteGitPath } from "./porcelain.js";

describe("parsePorcelainPaths", () => {
  it.each([
    [" M src/a.ts", ["src/a.ts"]],
    ["R  old.ts -> new.ts", ["new.ts"]],
    ['R  "a -> b.ts" -> "c d.ts"', ["c d.ts"]],
    ['?? "a -> b.ts"', ["a -> b.ts"]],
    ["?? .claude/\n M web/.skerrow/x.md\n?? .claude", [".claude"]],
    ["R  .claude/a -> src/a\n\n", ["src/a"]],
    [
      "?? .claude/skills/a/SKILL.md\n?? .claude/commands/b.md\n M web/.claude/agents/c.md\n?? .claude/skillset/d",
      [".claude/skills/a/SKILL.md", ".claude/commands/b.md", "web/.claude/agents/c.md"],
    ],
    ["??", ["??"]],
  ])("reads %j", (status, expected) => {
    expect(parsePorcelainPaths(status)).toEqual(expected);
  });
});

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

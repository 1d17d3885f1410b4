import { expect, it } from "vitest";
import { isRepoContainedKey, isSyncedBrainPath } from "./synced-paths.js";

it.each([
  ["CLAUDE.md", true],
  ["packages\\app\\CLAUDE.md", true],
  [".claude/buglog.json", true],
  ["docs/superpowers/specs/2026/x.md", true],
  ["docs/superpowers/specs/x.png", false],
  ["notes/team.md", true],
  ["notes/other.md", false],
  [".env.local", false],
  ["config/.mcp.json", false],
  [".claude/settings.local.json", false],
  [".superpowers/x/CLAUDE.md", false],
  [".skerrow/anatomy.md", false],
  ["CLAUDE.conflict.2026-01-01.md", false],
  [".git/refs/heads/CLAUDE.md", false],
])("checks whether the memory sync includes %s: %s", (path, synced) => {
  const extra = ["notes/team.md", ".env.local", "config/.mcp.json", ".skerrow/anatomy.md"];
  expect(isSyncedBrainPath(path, extra)).toBe(synced);
});

it.each([
  ["CLAUDE.md", true],
  [".claude/buglog.json", true],
  ["auxiliary/console.md", true],
  ["", false],
  ["..\\CLAUDE.md", false],
  ["a/../../b", false],
  ["/etc/CLAUDE.md", false],
  ["C:\\CLAUDE.md", false],
  ["a:b/CLAUDE.md", false],
  ["a. /CLAUDE.md", false],
  ["a/CLAUDE.md ", false],
  ["a/AUX.conf/CLAUDE.md", false],
  ["lpt²", false],
])("checks whether a repository can contain the key %j: %s", (key, contained) => {
  expect(isRepoContainedKey("/repo", key)).toBe(contained);
});

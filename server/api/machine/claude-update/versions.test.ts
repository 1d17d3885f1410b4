/*
 * Three tables pin how versions are ordered, how a version is found in a tool's printed text, and
 * how a path tells the install method.
 */
import { expect, it } from "vitest";
import { compareVersions, exactVersion, findVersion } from "../../../agents/agent/versions.js";
import { detectInstallMethod } from "./install-method.js";

// Parts compare as numbers, so 10 follows 9. A missing part equals 0, and so does the x here.
it.each([
  ["2.0.9", "2.0.10", -1],
  ["2.1.0-beta.1", "2.1.0", -1],
  ["2.1.0", "2.1.0-beta.1", 1],
  ["2.1.0-beta.1", "2.1.0-beta.2", -1],
  ["2.1", "2.1.0", 0],
  ["2.x.1", "2.0.1", 0],
])("compareVersions compares %s and %s", (a, b, expected) => {
  // Just the sign counts, so a result of any size passes.
  expect(Math.sign(compareVersions(a, b))).toBe(expected);
});

it.each([
  ["2.0.14 (Claude Code)\n", "2.0.14", null],
  ["v2.0.14", "2.0.14", null],
  [" 2.1.3-beta.1\n", "2.1.3-beta.1", "2.1.3-beta.1"],
  ["none", null, null],
])("finds the version in %j", (text, found, exact) => {
  // The exact form tolerates surrounding whitespace but not a leading v or trailing words, where
  // findVersion still succeeds.
  expect([findVersion(text), exactVersion(text)]).toEqual([found, exact]);
});

it.each([
  ["/opt/homebrew/bin/claude", "brew"],
  ["/home/linuxbrew/.linuxbrew/Cellar/claude-code/2.0.1/bin/claude", "brew"],
  ["/opt/homebrew/Caskroom/claude-code/2.0.1/claude", "brew"],
  ["/usr/lib/node_modules/@anthropic-ai/claude-code/cli.js", "npm"],
  ["C:\\Users\\ann\\AppData\\Roaming\\npm\\Claude.cmd", "npm"],
  ["/usr/local/bin/claude", "installer"],
  ["C:\\Users\\ann\\.local\\bin\\claude.EXE", "installer"],
  ["/home/ann/.local/share/claude/versions/2.0.1", "installer"],
  ["/usr/bin/claude", "unknown"],
  ["", "unknown"],
])("detectInstallMethod of %s is %s", (path, expected) => {
  expect(detectInstallMethod(path)).toBe(expected);
});

import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { fileSandbox } from "../../../test/bench/index.js";
import { cleanAgentTitle, getAgentDescriptor, isRegisteredAgent } from "./agent-registry.js";
import { claudeBaseDirArgs } from "./base-folder.js";

describe("getAgentDescriptor", () => {
  it.each([
    [undefined, "claude", true],
    [" ", "claude", true],
    [" cursor ", "cursor", true],
    ["constructor", "claude", false],
  ])("maps %j to %s", (id, expected, isRegistered) => {
    expect(getAgentDescriptor(id).id).toBe(expected);
    expect(isRegisteredAgent(id)).toBe(isRegistered);
  });

  it("passes each agent only the options that it supports", () => {
    const start = { model: " opus ", effort: "high", sessionId: "s-1" } as const;
    const claude = getAgentDescriptor("claude");
    expect(claude.args(start)).toEqual(["--model", "opus", "--effort", "high", "--session-id", "s-1"]);
    expect(claude.args({ model: " ", effort: "auto" })).toEqual([]);
    expect(getAgentDescriptor("cursor").args(start)).toEqual(["--model", "opus", "--trust"]);
    expect(claude.nameArgs("\u0007")).toEqual([]);
  });
});

describe("cleanAgentTitle", () => {
  it.each([
    ["  Fix\r\nthe   login\u001b[2J ", "Fix the login [2J"],
    [`${"a".repeat(59)} b`, "a".repeat(59)],
    ["🚀".repeat(61), "🚀".repeat(60)],
  ])("turns %j into one readable line", (title, expected) => {
    expect(cleanAgentTitle(title)).toBe(expected);
  });
});

describe("claudeBaseDirArgs", () => {
  it("adds the folder, and its settings if there are any", () => {
    const folder = join(fileSandbox().home, "team");
    expect(claudeBaseDirArgs(folder).args).toEqual([]);
    mkdirSync(join(folder, ".claude"), { recursive: true });
    expect(claudeBaseDirArgs(folder)).toEqual({
      args: ["--add-dir", folder],
      env: { CLAUDE_CODE_ADDITIONAL_DIRECTORIES_CLAUDE_MD: "1" },
    });
    const settings = join(folder, ".claude", "settings.json");
    writeFileSync(settings, "{}");
    expect(claudeBaseDirArgs(folder).args).toEqual(["--add-dir", folder, "--settings", settings]);
    for (const other of [undefined, "", "team", `${folder}/../team`, "--settings"]) {
      expect(claudeBaseDirArgs(other)).toEqual({ args: [], env: {} });
    }
  });
});

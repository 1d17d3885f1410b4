import { existsSync, mkdirSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { openSandbox, type Sandbox } from "../../../test/bench/index.js";
import { SessionManager } from "../../store/sessions/session-manager.js";
import { contextTokensOf } from "../conversation/context-tokens.js";
import {
  agentProjectDir,
  agentTranscriptPath,
  claudeSessionIdOf,
  findTranscriptById,
} from "../conversation/find-conversation.js";
import { moveConversation } from "./move-conversation.js";

let sandbox: Sandbox;
let workspace: string;

beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  workspace = join(sandbox.root, "site.org");
  mkdirSync(workspace);
});

async function addConversation(id: string, ageS = 0, text = ""): Promise<string> {
  const folder = await agentProjectDir(workspace);
  mkdirSync(folder, { recursive: true });
  const path = join(folder, `${id}.jsonl`);
  writeFileSync(path, text);
  const at = Date.now() / 1000 - ageS;
  utimesSync(path, at, at);
  return path;
}

describe("conversations", () => {
  it("are in the agent's own folder, which is named after the workspace's real path", async () => {
    const link = join(sandbox.root, "link");
    symlinkSync(workspace, link);
    const expected = join(sandbox.claudeConfigDir, "projects", workspace.replace(/[^A-Za-z0-9]/g, "-"));
    expect(await agentProjectDir(link)).toBe(expected);
  });

  it.each([
    ["where the user moved it", "/else/where", "/else/where/projects/"],
    ["in the home folder", "", "/home/.claude/projects/"],
  ])("are %s", async (_, folder, expected) => {
    vi.stubEnv("CLAUDE_CONFIG_DIR", folder);
    expect(await agentProjectDir(workspace)).toContain(expected);
    vi.unstubAllEnvs();
  });

  it("are found by their id, otherwise the workspace's newest one counts", async () => {
    const find = (claudeSessionId: string | null) =>
      agentTranscriptPath({ claudeSessionId, workspacePath: workspace });
    expect(await find("first")).toBeNull();
    const first = await addConversation("first", 60);
    const newest = await addConversation("second", 5);
    await addConversation("third", 30);
    expect(await find("first")).toBe(first);
    expect(await find("unknown")).toBe(newest);
    expect(await find(null)).toBe(newest);
    expect(await findTranscriptById("../first")).toBeNull();
    const others = ["a", "b", "c"].map((name) =>
      join(sandbox.claudeConfigDir, "projects", name, `${name}.jsonl`),
    );
    for (const path of others) {
      mkdirSync(dirname(path));
      writeFileSync(path, "");
    }
    expect(await Promise.all(["a", "b", "c"].map((id) => findTranscriptById(id)))).toEqual(others);
  });

  it("move with their attachments to the folder where the next agent looks for them", async () => {
    const file = await addConversation("talk");
    mkdirSync(join(dirname(file), "talk"));
    writeFileSync(join(dirname(file), "talk", "helper.jsonl"), "");
    const next = join(sandbox.root, "my_shop, Größe M");
    mkdirSync(next);
    expect(await moveConversation("other", next)).toBe(false);
    for (const _ of ["moved", "there already"]) {
      expect(await moveConversation("talk", next)).toBe(true);
      const found = (await findTranscriptById("talk")) ?? "";
      expect(found).toMatch(/my-shop--Gr--e-M\/talk\.jsonl$/);
      expect(existsSync(join(dirname(found), "talk", "helper.jsonl"))).toBe(true);
    }
    expect(existsSync(file)).toBe(false);
  });

  it("are assigned to a session only if no other one started since", async () => {
    mkdirSync(join(sandbox.dataDir, "projects", "site"), { recursive: true });
    const sessions = new SessionManager("site");
    const idOf = () => claudeSessionIdOf(sessions, "abcde", workspace);
    expect(await idOf()).toBeNull();
    await sessions.create("abcde", workspace);
    expect(await idOf()).toBeNull();
    await addConversation("one");
    await addConversation("two");
    expect(await idOf()).toBeNull();

    workspace = join(sandbox.root, "other");
    mkdirSync(workspace);
    await addConversation("three");
    expect(await idOf()).toBe("three");
    expect((await sessions.get("abcde"))?.claudeSessionId).toBe("three");
    await addConversation("four");
    expect(await idOf()).toBe("three");
  });
});

describe("contextTokensOf", () => {
  const entry = (tokens: unknown) =>
    `${JSON.stringify({ message: { usage: { cache_read_input_tokens: tokens } } })}\n`;

  it.each([
    ["the last count", entry(1) + entry(410_000) + entry("many"), 410_000],
    ["a count before a line that is still written", `${entry(7)}{"cache_read_input_tokens": 9`, 7],
    ["none from before the end of a long file", entry(7) + "x".repeat(300_000), null],
    ["none", "{}\n", null],
  ])("returns %s", async (_, text, expected) => {
    expect(await contextTokensOf(await addConversation("long", 0, text))).toBe(expected);
  });

  it("follows a growing file", async () => {
    const path = await addConversation("growing", 9, entry(1));
    expect(await contextTokensOf(path)).toBe(1);
    await addConversation("growing", 8, entry(1) + entry(2));
    expect(await contextTokensOf(path)).toBe(2);
    expect(await contextTokensOf(join(workspace, "missing"))).toBeNull();
  });
});

/*
 * Checks how repositories are described from their files and how the agent's choice among them is
 * filtered. The `beforeEach` hook opens a new sandbox for each test, and `write` puts project
 * files below its `shop` folder. `steerAgent` sets the agent's reply before the call, and
 * `agentLog` afterwards shows what the agent was asked.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { agentLog, cpuTime, openSandbox, type Sandbox, steerAgent } from "../../../test/bench/index.js";
import { resetClaudeBinCache } from "./agent-binary.js";
import { setUsageCapturer } from "./agent-usage.js";
import { repoFacts, sanitiseSuggestion, suggestRepos } from "./suggest-repos.js";

let sandbox: Sandbox;

beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  resetClaudeBinCache();
  setUsageCapturer(() => undefined);
});

function write(files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    const path = join(sandbox.root, "shop", name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, text);
  }
}

describe("repoFacts", () => {
  // The rows follow the order of the sources: a usable package.json wins over the README, a broken
  // one gives way to Cargo.toml, and one without a name or description to the README, whose 200
  // letters are cut to 160.
  it.each([
    [{ "r/package.json": '{"name": "api", "description": "Orders"}', "r/README.md": "No" }, "api — Orders"],
    [{ "r/package.json": "{", "r/Cargo.toml": '[package]\nversion = "1"\nname = "engine"' }, "engine"],
    [
      { "r/package.json": '{"private": true}', "r/README.md": `\n##  ${"a".repeat(200)}\nb` },
      "a".repeat(160),
    ],
    [{ "r/node_modules/x": "", "r/.git/x": "", "r/src/x": "" }, ""],
  ])("describes %j", async (files, describes) => {
    write(files);
    const [facts] = await repoFacts(join(sandbox.root, "shop"), ["r"]);
    expect(facts).toEqual({ repo: "r", describes, entries: "r/src/x" in files ? ["src"] : [] });
  });

  it("reads a manifest with many empty lines quickly", async () => {
    // Blank lines are the hard case for a pattern anchored at line starts: if its leading blanks
    // could also match newlines, each start would scan all the lines that follow.
    write({ "r/Cargo.toml": "\n".repeat(100_000) });
    const start = cpuTime();
    await repoFacts(join(sandbox.root, "shop"), ["r"]);
    expect(cpuTime() - start).toBeLessThan(2_000);
  });
});

describe("suggestRepos", () => {
  it("tells the agent what is known, and returns only repositories that were offered", async () => {
    write({ "api/package.json": '{"name": "api"}', "api/src/x": "", "web/x": "" });
    // "web " equals "web" once trimmed, so the two count as one, and "app" is dropped because it
    // wasn't offered.
    steerAgent(sandbox.agentDir, {
      printAnswers: [{ system: "map", answer: { repos: ["web ", "app", "web"], reasoning: " A screen. " } }],
    });
    const suggestion = await suggestRepos(join(sandbox.root, "shop"), ["api", "web"], "Make the button blue");
    expect(suggestion).toEqual({ repos: ["web"], reasoning: "A screen." });
    const prompt = agentLog(sandbox.agentDir).find(({ event }) => event === "print")?.prompt;
    expect(prompt).toContain(
      "REPOSITORIES:\n  api — api\n      contains: src\n  web\n\nTHE TASK:\nMake the button blue\n\nRules:",
    );
  });

  it("fails with the agent's own message if it can't answer", async () => {
    steerAgent(sandbox.agentDir, {
      printAnswers: [
        { exitCode: 1, stdout: JSON.stringify({ is_error: true, result: "Please run /login" }) },
      ],
    });
    await expect(suggestRepos(sandbox.root, ["api"], "Make it blue")).rejects.toThrow(
      "Claude could not answer: Please run /login",
    );
  });

  it("doesn't ask the agent without a task, and explains an empty answer", async () => {
    // A task of one space is blank after trimming, so the call returns before the agent is
    // started, and the log stays empty.
    expect((await suggestRepos(sandbox.root, ["api"], " ")).reasoning).toBe("Nothing to go on yet.");
    expect(agentLog(sandbox.agentDir)).toEqual([]);
    expect(sanitiseSuggestion(null, ["api"])).toEqual({
      repos: [],
      reasoning: "The task does not say enough to tell which repositories it touches.",
    });
  });
});

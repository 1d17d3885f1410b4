import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import { openSandbox, type Sandbox, steerAgent } from "../../../../test/bench/index.js";
import { resetClaudeBinCache } from "../../../agents/agent/agent-binary.js";
import { runChipUnattended } from "./run-unattended.js";

let sandbox: Sandbox;
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  resetClaudeBinCache();
});

const client = { versionFiles: async () => [{ path: "SKILL.md", content: "How to plan." }] };
const chip = {
  id: "plan",
  version: 1,
  label: "Plan",
  description: null,
  briefGuidance: null,
  tools: null,
  dependsOn: [],
};

/** Runs a chip. The stand-in for the agent follows the `orders`, which it gets as the request. */
const run = (orders: string[], { tools = null as string[] | null, timeoutMs = 15_000 } = {}) => {
  const request = orders.join("\n");
  return runChipUnattended(
    { chip: { ...chip, tools }, label: "Plan", guidance: "", request },
    { client, timeoutMs },
  );
};

/**
 * Lists what is left in the two folders that runs write to. A folder that was never created counts
 * as empty.
 */
const leftOvers = () =>
  ["chip-runs", "chip-settings"].flatMap((kind) => {
    const folder = join(sandbox.dataDir, kind);
    return existsSync(folder) ? readdirSync(folder) : [];
  });

it("returns `output/result.md` if it exists, and otherwise the first file that users can view", async () => {
  // In sorted order b/chart.md comes before notes.txt, so the chart is expected even though it is
  // written last and lies in a subfolder.
  const others = ["write: output/notes.txt x", "write: output/b/chart.md chart"];
  const base64 = (text: string) => Buffer.from(text).toString("base64");
  const file = (text: string) => ({ contentType: "text/markdown", base64: base64(`${text}\n`) });
  expect(await run(others)).toMatchObject({ file: file("chart") });
  expect(await run([...others, "write: output/result.md whole"])).toMatchObject({ file: file("whole") });
  expect(leftOvers()).toEqual([]);
});

it("explains why there is no result, and leaves neither a folder nor an agent behind", async () => {
  expect(await run(["run: mkdir output && ln -s /etc/hostname output/result.md"])).toMatchObject({
    reason: "The result file is a link, so it wasn't read.",
  });
  // Compared exactly: 0 seconds and no file show that the chip is refused before an agent starts.
  expect(await run([], { tools: ["mcp__gmail_drafts__create_draft"] })).toEqual({
    file: null,
    seconds: 0,
    reason: "This chip only has tools that act on outside accounts, so it can't run unattended.",
  });
  // This loop keeps writing until something ends it, so the run can only finish through its time
  // limit of 1.5 seconds.
  const writing = "run: while mkdir -p output && date > output/a.md; do :; done";
  expect(await run([writing], { timeoutMs: 1_500 })).toMatchObject({
    reason: "The run went past its time limit.",
  });
  steerAgent(sandbox.agentDir, { printAnswers: [{ fail: "Overloaded" }] });
  expect(await run([])).toMatchObject({ reason: "The run stopped before it finished: Overloaded" });
  expect(leftOvers()).toEqual([]);
});

import { beforeEach, describe, expect, it } from "vitest";
import { agentLog, openSandbox, type Sandbox, steerAgent } from "../../../test/bench/index.js";
import { resetClaudeBinCache } from "../agent/agent-binary.js";
import { readPrintAnswer } from "./answer.js";
import { enhanceCoworkPrompt } from "./enhance-cowork-prompt.js";
import { enhanceTaskPrompt } from "./enhance-task-prompt.js";
import { extractionTimeoutMs, extractTasksFromTranscript } from "./extract-tasks.js";
import { repairLenientJson } from "./repair-json.js";

let sandbox: Sandbox;

beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  resetClaudeBinCache();
});

const answer = (text: string) => steerAgent(sandbox.agentDir, { printAnswers: [{ answer: text }] });

describe("repairLenientJson", () => {
  it.each([
    ["quotes inside a text", '[{"title": "Fix the "Save" button"}]', [{ title: 'Fix the "Save" button' }]],
    ["commas too many", '[{"a": 1,\n}, ]', [{ a: 1 }]],
    ["line breaks and control characters", '["a\nb\tc\u0001"]', ["a\nb\tc\u0001"]],
    ["nothing in proper JSON", '{"a": "x\\"y\\\\", "b": ["1,]"]}', { a: 'x"y\\', b: ["1,]"] }],
  ])("repairs %s", (_, text, value) => {
    expect(JSON.parse(repairLenientJson(text))).toEqual(value);
  });
});

it.each([
  [-1, 300_000],
  [0, 300_000],
  [8_000, 360_000],
  [8_001, 420_000],
  [120_001, 1_200_000],
])("for a text of %i characters the limit is %i ms", (length, limit) => {
  expect(extractionTimeoutMs(length)).toBe(limit);
});

describe("extractTasksFromTranscript", () => {
  it("returns the tasks that have both fields", async () => {
    answer(
      '```json\n[{"title": " Fix "it" ", "prompt": "Do,\nnow"}, {"title": "x", "prompt": " "}, 7,]\n```',
    );
    const { tasks, costUsd } = await extractTasksFromTranscript({ transcript: "We talked.", context: " c " });
    expect(tasks).toEqual([{ title: 'Fix "it"', prompt: "Do,\nnow" }]);
    expect(costUsd).toBeGreaterThan(0);
    const prompt = agentLog(sandbox.agentDir).find(({ event }) => event === "print")?.prompt;
    expect(prompt).toMatch(/\n\nAdditional context: c\n\nTranscript:\nWe talked\.$/);
  });

  it.each([
    ['[{"title": "a", "prompt": "b', /^Claude's result is not valid JSON\. The output looks truncated/],
    ['{"tasks": []}', "Claude's result is not an array (got object)"],
  ])("refuses %s", async (text, sentence) => {
    answer(text);
    await expect(extractTasksFromTranscript({ transcript: "" })).rejects.toThrow(sentence);
  });

  it("reports that the agent failed", async () => {
    steerAgent(sandbox.agentDir, { printAnswers: [{ fail: "no credit" }] });
    await expect(extractTasksFromTranscript({ transcript: "" })).rejects.toThrow(
      /^Failed to invoke claude: |no credit/,
    );
  });
});

it.each([
  ["Not JSON", "Claude returned non-JSON output. First 200 chars: Not JSON"],
  ["[]", "Claude envelope is not an object"],
  ['{"is_error": true, "result": "Busy"}', "Claude returned an error: Busy"],
  ['{"result": 1}', "Claude envelope missing 'result' string field"],
])("rejects the output %s", (stdout, sentence) => {
  expect(() => readPrintAnswer(stdout)).toThrow(sentence);
});

it("adds each known skill to a task's prompt once", async () => {
  answer(" Better ");
  const skills = ["superpowers:brainstorming", "constructor", "superpowers:brainstorming"];
  const { enhancedPrompt } = await enhanceTaskPrompt({ rawPrompt: "Rough", title: "T", skills });
  expect(enhancedPrompt).toBe("Better");
  const prompt = String(agentLog(sandbox.agentDir).find(({ event }) => event === "print")?.prompt);
  expect(prompt.match(/^- Brainstorming: /gm)).toHaveLength(1);
  expect(prompt).toMatch(/\n\nTask title: T\n\nOriginal prompt:\nRough$/);
});

it.each([
  ["```text\nBetter\n```", "Better"],
  ['"Better"', "Better"],
  ["\"Better\" is 'good'", "\"Better\" is 'good'"],
])("removes what is wrapped around %j", async (text, expected) => {
  answer(text);
  expect(await enhanceCoworkPrompt("email", "Rough")).toBe(expected);
});

it("refuses an empty prompt", async () => {
  answer('""');
  await expect(enhanceCoworkPrompt("chat", "Rough")).rejects.toThrow(
    "Claude returned an empty enhanced prompt",
  );
});

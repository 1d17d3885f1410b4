/*
 * Checks how token usage is added up from a conversation file that grows while the agent works.
 * The first read of a conversation returns null and the numbers follow later, which is why the
 * tests poll for them. Later reads pick up what was appended, and a change of conversation
 * discards the earlier numbers. The last test checks the prices by model name.
 */
import { appendFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import type { FocusSession } from "../../../common/records/focus-session.js";
import { openSandbox } from "../../../test/bench/index.js";
import { aSession } from "../session.fixture.js";
import { modelCostUsd } from "./model-prices.js";
import { FocusUsageTally } from "./usage-tally.js";

interface Said {
  id?: string;
  model?: string;
  usage?: Record<string, unknown>;
}
const line = (message: Said) => `${JSON.stringify({ type: "assistant", message })}\n`;
const used = (input_tokens: number, output_tokens: number) => ({ input_tokens, output_tokens });

let file: string;
let tally: FocusUsageTally;
beforeEach(() => {
  file = join(openSandbox().root, "talk.jsonl");
  // Just the conversation "talk" has a file; any other id leads to none.
  tally = new FocusUsageTally(async (id) => (id === "talk" ? file : null));
});

const session = aSession({ claudeSessionId: "talk" });
/** Waits until the conversation has been read for the first time. */
const usage = () => expect.poll(() => tally.read(session));

describe("the usage of an agent", () => {
  it("grows with its conversation, and counts each answer once", async () => {
    expect(await tally.read(session)).toBeNull();
    const cached = { cache_read_input_tokens: 300, cache_creation_input_tokens: 20 };
    // The two entries with id "a" are one answer, so input is 1 + 5 = 6 and output 10 + 2 = 12.
    // The text "many" counts as zero tokens. The context is that of the latest answer, 5, not a
    // sum.
    const parts = [
      { model: "<synthetic>", usage: used(0, 0) },
      { id: "a", model: "claude-opus-4-7-20260301", usage: { ...used(1, 10), ...cached } },
      { id: "a", model: "claude-opus-4-7-20260301", usage: { ...used(1, 10), ...cached } },
      { usage: { ...used(5, 2), cache_read_input_tokens: "many" } },
    ];
    // The broken last line must be skipped without losing the lines before it.
    writeFileSync(file, `${parts.map(line).join("")}{"usage": cut\n`);
    const first = {
      model: "claude-opus-4-7-20260301",
      messages: 3,
      inputTokens: 6,
      outputTokens: 12,
      cacheReadTokens: 300,
      cacheCreationTokens: 20,
      contextTokens: 5,
      costUsd: (6 * 5 + 12 * 25 + 300 * 0.5 + 20 * 6.25) / 1e6,
    };
    await usage().toEqual(first);

    const next = line({ id: "b", model: "haiku", usage: used(100, 1) });
    // The agent may be in the middle of writing a line. The first 20 characters change nothing
    // until the rest arrives.
    appendFileSync(file, next.slice(0, 20));
    expect(await tally.read(session)).toEqual(first);
    appendFileSync(file, next.slice(20));
    expect(await tally.read(session)).toMatchObject({ messages: 4, contextTokens: 100, model: first.model });
  });

  it("starts over with another conversation, and is unknown without one", async () => {
    writeFileSync(file, line({ usage: used(1, 1) }));
    // No model is named, so there is no price and the cost is null.
    await usage().toMatchObject({ messages: 1, costUsd: null });
    const changes: Partial<FocusSession>[] = [
      { claudeSessionId: "other" },
      { claudeSessionId: undefined },
      { runtime: "local" },
    ];
    for (const fields of changes) expect(await tally.read({ ...session, ...fields })).toBeNull();
    // The earlier numbers were dropped by the changes, so this read starts again with null and
    // then counts 1 message, not 2.
    expect(await tally.read(session)).toBeNull();
    await usage().toMatchObject({ messages: 1 });
  });

  it("doesn't wait until a long conversation has been read for the first time", async () => {
    // The file's location stays pending until found is called, so a read that waited for it would
    // hang here.
    let found = (_: string) => {};
    const located = new Promise<string>((resolve) => {
      found = resolve;
    });
    tally = new FocusUsageTally(() => located);
    writeFileSync(file, line({ usage: used(1, 1) }));
    expect(await tally.read(session)).toBeNull();
    found(file);
    await usage().toMatchObject({ messages: 1 });
  });
});

it.each([
  ["opus", 4],
  ["claude-opus-4-7[1m]", 5],
  ["Claude-Haiku-4-5-20251001", 1],
  ["small", null],
  [null, null],
])("a million tokens given to %s cost %s dollars", (model, expected) => {
  // With exactly one million input tokens, the cost equals the model's input price.
  const tokens = { inputTokens: 1e6, outputTokens: 0, cacheReadTokens: 0, cacheCreationTokens: 0 };
  expect(modelCostUsd({ model, ...tokens })).toBe(expected);
});

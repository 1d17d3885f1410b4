/*
 * Tests that a run gets back only its own lines while the file grows, ends in half a line and is
 * finally overwritten.
 */
import { appendFileSync, writeFileSync } from "node:fs";
import { expect, it } from "vitest";
import type { BrainLoadItemLine } from "../../../common/records/brain-load.js";
import { openSandbox } from "../../../test/bench/index.js";
import { getBrainLoadPath } from "../../store/paths.js";
import { linesOfRun, runsWithLines } from "./item-lines.js";
import { appendItemLines } from "./state.js";

const line = (runId: string, key: string): BrainLoadItemLine => ({
  runId,
  key,
  title: "Ümlaut",
  status: "done",
  entries: [],
});
const keys = async (runId: string) => (await linesOfRun("acme", runId)).map(({ key }) => key);

it("finds a run's own lines, even next to a line that a killed process left incomplete", async () => {
  openSandbox({ apply: true });
  expect(await runsWithLines("acme")).toEqual([]);
  const path = getBrainLoadPath("acme", "items.jsonl");
  await appendItemLines("acme", [line("1", "a"), line("2", "b"), line("1", "c")]);
  expect(await keys("1")).toEqual(["a", "c"]);
  appendFileSync(path, '{"runId":"1","key":"ha');
  expect(await keys("1")).toEqual(["a", "c"]);
  // The broken line has no line break, so "d" is only found if the new lines don't get attached to
  // it.
  await appendItemLines("acme", [line("1", "d"), line("3", "e")]);
  expect(await keys("1")).toEqual(["a", "c", "d"]);
  expect(await runsWithLines("acme")).toEqual(["1", "2", "3"]);
  // Overwriting keeps the inode, so only the smaller size shows that the remembered positions are
  // out of date.
  writeFileSync(path, `${JSON.stringify(line("9", "z"))}\n`);
  expect([await keys("1"), await keys("9")]).toEqual([[], ["z"]]);
});

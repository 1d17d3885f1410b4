/*
 * Checks the sentences and the tag parsing of the memory screen. The backlog cases sit on both
 * sides of the limits, so a changed threshold or a changed order of checks makes them fail.
 */
import { describe, expect, it } from "vitest";
import { backlogBanner, memoryEmptyText, memoryTags, requeueText } from "./memory-texts.js";

describe("the backlog", () => {
  // The first row is stuck after only 1 minute, because failures count before age. 121 and 120
  // minutes show that the limit itself is not yet stuck. In the last row, 2 * 1440 minutes are 48
  // hours, which read as 2 days.
  it.each([
    [{ pending: 10, failed: 2, oldestPendingMinutes: 1 }, true, /^2 sessions failed to distill/],
    [{ pending: 3, failed: 0, oldestPendingMinutes: 121 }, true, /waiting 2 hours\. Extraction has stopped/],
    [{ pending: 3, failed: 0, oldestPendingMinutes: 120 }, false, /^3 sessions still .* unaffected\.$/],
    [
      { pending: 1, failed: 0, oldestPendingMinutes: 2 * 1440 },
      true,
      /^1 session still .* waiting 2 days — /,
    ],
  ])("of %j is stuck: %s", (backlog, isStuck, text) => {
    expect(backlogBanner(backlog)).toEqual({ isStuck, text: expect.stringMatching(text) });
  });

  it("has no banner when nothing is waiting", () => {
    expect(backlogBanner({ pending: 0, failed: 0, oldestPendingMinutes: null })).toBeNull();
  });
});

it("explains why the list is empty", () => {
  expect(memoryEmptyText("project-not-synced", 4, true)).toMatch(/^This project is not cloud-synced/);
  expect(memoryEmptyText("ok", 1, true)).toMatch(/^1 session is still being distilled/);
  expect([memoryEmptyText("ok", 0, true), memoryEmptyText("ok", 0, false)]).toEqual([
    "No matches.",
    "No memories yet for this project.",
  ]);
});

it("reads tags in both formats, and reports the result of a requeue", () => {
  // "a, b" is not JSON, so it gives no tags instead of being split at the comma. Missing tags give
  // an empty list too.
  expect([{ tags: ["a"] }, { tags: '["a","b"]' }, { tags: "a, b" }, {}].map(memoryTags)).toEqual([
    ["a"],
    ["a", "b"],
    [],
    [],
  ]);
  expect(requeueText({ outcome: "ok", requeued: 500, moreLikely: true }).text).toMatch(/run it again\.$/);
  expect(requeueText({ outcome: "forbidden", requeued: 0, moreLikely: false })).toEqual({
    ok: false,
    text: "Requeue failed.",
  });
});

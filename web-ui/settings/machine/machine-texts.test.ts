/*
 * Checks the sentences for a browser reset and for a folder's approval by calling their functions
 * directly, without rendering.
 */
import { describe, expect, it } from "vitest";
import { describeReset } from "./chrome-devtools-recovery.js";
import { describeApproval } from "./trusted-folders.js";

describe("the browser's recovery", () => {
  // Each case overrides only some fields, so those without `dryRun` expect the wording of a trial
  // run.
  const nothing = { killed: 0, locksRemoved: 0, profileExists: true, dryRun: true };
  it.each([
    [{}, "Would kill 0 processes and remove 0 lock files."],
    [{ killed: 1, locksRemoved: 2 }, "Would kill 1 process and remove 2 lock files."],
    [{ killed: 2, locksRemoved: 1, dryRun: false }, "Done. Killed 2 processes, removed 1 lock file."],
    [{ profileExists: false }, "Profile dir doesn't exist yet — nothing to clean up."],
  ])("is described for %o", (change, text) => expect(describeReset({ ...nothing, ...change })).toBe(text));
});

it("omits the date of an approval if it is invalid", () => {
  expect(describeApproval(1, "")).toBe("1 program");
  // Noon keeps the year the same in every time zone.
  expect(describeApproval(2, "2026-03-02T12:00:00Z")).toMatch(/^2 programs, .*2026/);
});

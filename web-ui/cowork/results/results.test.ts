/*
 * Checks the pure functions behind the result screens with plain objects and renders nothing. The
 * cases pin down which items count as finished, how submitted input turns into text, and which
 * test runs let a draft go to review.
 */
import { expect, it } from "vitest";
import { isFinished, submittedText } from "./item-result.js";
import { submitObstacle, testRunLabel } from "./test-run-texts.js";

it("counts an exported result as finished", () => {
  // The first three statuses count as finished and the last two don't, so the order here must
  // match the slice below.
  const statuses = ["ready", "exported", "done", "working", "failed"];
  expect(statuses.filter((status) => isFinished({ status, output: { body: "x" } }))).toEqual(
    statuses.slice(0, 3),
  );
  // A finished status isn't enough: without output there is no result to show.
  expect(isFinished({ status: "ready", output: undefined })).toBe(false);
});

it("shows what was submitted", () => {
  expect(submittedText({ input: { brief: "Write", url: "x.example", other: 1 } })).toBe(
    "Write\n\nURL: x.example",
  );
});

it("explains why a draft can't be sent for review", () => {
  const run = {
    ...{ itemId: "a", title: "", request: "", createdAt: "", state: "review" as const },
    ...{ finished: true, current: true, folderGone: false, leftOut: [] },
  };
  expect(submitObstacle({ testRuns: [run] })).toBeNull();
  expect(submitObstacle({ testRuns: [{ ...run, current: false }] })).toMatch(
    /^Run a test of the current version/,
  );
  expect(submitObstacle({ testRuns: [{ ...run, finished: false }] })).toMatch(/^Run a test first/);
  expect([testRunLabel(run), testRunLabel({ ...run, current: false })]).toEqual([
    "Finished",
    "Made from an earlier version",
  ]);
});

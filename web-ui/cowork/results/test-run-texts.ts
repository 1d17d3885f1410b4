/*
 * Turns the state of a draft's test runs into the texts the user reads. Being current outranks
 * being finished, both in the label and in the decision whether the draft can be sent.
 */
import type { DraftState, DraftTestRun } from "../../../common/cowork/build-your-own.js";

type Run = Pick<DraftTestRun, "current" | "finished" | "state">;

export function testRunLabel({ current, finished, state }: Run): string {
  if (!current) return "Made from an earlier version";
  if (finished) return "Finished";
  return state === "running" ? "Running" : "Not finished";
}

/** Returns why a draft can't be sent for review yet. Null if it can. */
export function submitObstacle({ testRuns }: Pick<DraftState, "testRuns">): string | null {
  // One run must meet all three conditions. A finished run of an older version only changes the
  // advice to "Run a test of the current version first".
  if (testRuns.some(({ current, finished, folderGone }) => current && finished && !folderGone)) return null;
  const what = testRuns.some(({ finished }) => finished)
    ? "Run a test of the current version first"
    : "Run a test first";
  return `${what}, so the reviewer can see what this chip does.`;
}

export function leftOutText({ leftOut }: Pick<DraftTestRun, "leftOut">): string {
  return leftOut.map(({ path, reason }) => (path === null ? reason : `${path} (${reason})`)).join(", ");
}

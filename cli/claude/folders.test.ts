/*
 * Checks `currentBranch` in repositories where the branch is hard to name: a tag shares its name,
 * it has no commits, or the head is detached.
 */
import { expect, it } from "vitest";
import { makeRepo } from "../../test/bench/index.js";
import { currentBranch } from "./folders.js";

it.each([
  ["that a tag is called like", ["tag 2.0", "checkout --quiet -b 2.0"], "2.0"],
  ["without commits", ["checkout --quiet --orphan fresh"], "fresh"],
  ["beside a detached head", ["checkout --quiet -b dev", "checkout --quiet --detach"], "main"],
])("finds the branch %s", async (_, run, expected) => {
  expect(await currentBranch(await makeRepo({ run }))).toBe(expected);
});

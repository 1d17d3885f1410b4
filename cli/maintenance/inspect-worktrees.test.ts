/*
 * Tests the finding and the exact lines printed for a worktree. Each row overrides a few fields of
 * one unmerged sample, so the row shows what causes the difference.
 */
import { expect, it } from "vitest";
import { describeWorktree } from "./inspect-worktrees.js";

/**
 * Seven commits are two more than are shown, so the last row expects Step 0 to Step 4 and then
 * "... 2 more".
 */
const commits = Array.from({ length: 7 }, (_, index) => ({
  sha: `abc${index}`,
  subject: `Step ${index}`,
  date: "",
}));
/**
 * The offset in the date shows that the day is cut from the text as it stands, without converting
 * the time zone.
 */
const worktree = {
  name: "a1b2c",
  branch: "plenara/a1b2c",
  base: "main",
  files: ["a.txt", "b.txt"],
  undetermined: null,
  origin: { forkedFrom: "next", source: "reflog" as const, parentMerged: null },
  commits: [],
  lastCommitAt: "2026-03-04T10:00:00+01:00",
};
const start = "! a1b2c  plenara/a1b2c  2 file(s) not in main";
const origin = (forkedFrom: string | null, parentMerged: boolean | null) => ({
  origin: { forkedFrom, source: "none" as const, parentMerged },
});

// The undetermined row keeps its two files, which proves that this finding is decided before the
// files are looked at.
it.each([
  ["undetermined", { undetermined: "detached" }, ["? a1b2c  detached"]],
  ["merged", { files: [] }, [". a1b2c  plenara/a1b2c  work is already in main"]],
  ["unmerged", {}, [`${start}  from next  last 2026-03-04`]],
  ["unmerged", { ...origin(null, null), lastCommitAt: null }, [`${start}  origin unknown  last ?`]],
  ["unmerged", origin("next", true), [`${start}  from next (already merged)  last 2026-03-04`]],
  [
    "unmerged",
    origin("next", false),
    [`${start}  from next (NOT merged, so some of the below is its parent's)  last 2026-03-04`],
  ],
  [
    "unmerged",
    { commits },
    [
      `${start}  from next  last 2026-03-04`,
      ...[0, 1, 2, 3, 4].map((index) => `      abc${index}  Step ${index}`),
      "      ... 2 more",
    ],
  ],
])("describes %s work", (finding, more, lines) => {
  expect(describeWorktree({ ...worktree, ...more })).toEqual({ finding, lines });
});

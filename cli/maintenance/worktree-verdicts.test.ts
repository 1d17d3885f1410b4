/*
 * Checks reasonToKeep with a table of worktrees, each described by how it differs from the unheld
 * worktree of a completed session.
 */
import { expect, it } from "vitest";
import { reasonToKeep } from "./worktree-verdicts.js";

const clean = { sessionState: "completed" as const, hold: null };
const records = { areComplete: true, isSharedFolder: false };

// Each row has a name, changes to `clean`, changes to `records`, and the expected reason, where
// null means that the worktree can go. The last two rows belong together: a shared folder keeps a
// worktree without a record, but with a completed record neither the shared folder nor incomplete
// records matter.
it.each([
  ["of a closed session", {}, {}, null],
  ["of a failed session", { sessionState: "failed" as const }, {}, "session is failed"],
  ["of a paused session", { sessionState: "paused" as const }, {}, "session is paused"],
  ["of a session that is being started", { sessionState: "idle" as const }, {}, "session is idle"],
  ["that git can't read", { hold: "unreadable" as const }, {}, "could not read git status"],
  [
    "with changes",
    { hold: { why: "work" as const, reason: "has uncommitted changes", files: ["newä.txt", "b.txt"] } },
    {},
    "2 uncommitted path(s), first: newä.txt",
  ],
  ["that is locked", { hold: { why: "inUse" as const, reason: "is locked", files: [] } }, {}, "is locked"],
  [
    "with a mounted folder",
    { hold: { why: "inUse" as const, reason: "has something else mounted in it", files: ["live/"] } },
    {},
    "has something else mounted in it",
  ],
  ["without a record", { sessionState: null }, {}, null],
  [
    "without a record that could be read",
    { sessionState: null },
    { areComplete: false },
    "session records could not be read",
  ],
  ["of another data directory", { sessionState: null }, { isSharedFolder: true }, "record missing"],
  ["that only shares its folder", {}, { isSharedFolder: true, areComplete: false }, null],
])("a worktree %s", (_, worktree, known, reason) => {
  // The later spread wins, so a row's values replace the defaults.
  expect(reasonToKeep({ ...clean, ...worktree }, { ...records, ...known })).toBe(reason);
});

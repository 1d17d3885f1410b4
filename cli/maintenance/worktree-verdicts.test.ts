import { expect, it } from "vitest";
import { classifyWorktree, reasonToKeep } from "./worktree-verdicts.js";

const clean = { taskId: "a1b2c", path: "/trees/a1b2c", sessionState: "completed" as const, porcelain: "" };
const records = { areComplete: true, isSharedFolder: false };

it.each([
  ["of a closed session", {}, {}, null],
  ["of a failed session", { sessionState: "failed" as const }, {}, "session is failed"],
  ["with changes of tools alone", { porcelain: " M .claude/x\n?? a/.skerrow/y\n" }, {}, null],
  ["of a paused session", { sessionState: "paused" as const }, {}, "session is paused"],
  ["of a session that is being started", { sessionState: "idle" as const }, {}, "session is idle"],
  ["that git can't read", { porcelain: null }, {}, "could not read git status"],
  [
    "with changes",
    { porcelain: 'R  old.txt -> "new\\303\\244.txt"\n?? b.txt\n' },
    {},
    "2 uncommitted path(s), first: newä.txt",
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
  expect(reasonToKeep(classifyWorktree({ ...clean, ...worktree }), { ...records, ...known })).toBe(reason);
});

/*
 * Builds a repository and a recorded turn that give git something to report, so that an empty
 * answer after a failed command differs from the true one. The snapshot, the turn and the staged
 * change must exist before the questions are asked. The questions then go to
 * `findUnreportedGitFailures`, together with a function that makes their answers comparable as
 * text, and its list of findings must be empty.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { defaultConfig } from "../../common/records/default-config.js";
import {
  answerTool,
  findUnreportedGitFailures,
  git,
  makeRepo,
  openSandbox,
  type Question,
} from "../../test/bench/index.js";
import { createAppCaller } from "../api/app-router.js";
import { createServerContext } from "../boot/create-server-context.js";
import { approveFolder, folderTrustState } from "../store/trust/folder-trust.js";
import { listRepoFiles } from "./lists/all-files.js";

it("never reports a failed git command as an empty result, whichever command it is", async () => {
  const sandbox = openSandbox({ apply: true });
  answerTool(sandbox, { tool: "gh", args: [], exit: 1, stderr: "not signed in" });
  const repo = await makeRepo({
    sandbox,
    origin: true,
    files: { "app/a": "a\n", "app/.gitignore": "*.log\n", b: "b", ".gitignore": "key\n" },
  });
  // The session works below the repository's root, while the approval is given for the root.
  const folder = join(repo, "app");
  await approveFolder(repo, (await folderTrustState(repo)).fingerprint);
  const ctx = createServerContext(defaultConfig());
  const { id: sessionId } = await (await ctx.getFocusStore()).createFrom("", { workingProjectDir: folder });
  const { git: changes, files, turns } = createAppCaller(ctx).focus;
  const { log, snapshots } = await (await ctx.getFocusWorkspace()).recordsOf({
    id: sessionId,
    workingProjectDir: folder,
  });
  // The snapshot contains this file, because only the outer repository ignores it. No restore may change it.
  writeFileSync(join(folder, "key"), "old");
  // Captured before the turn begins, so that comparisons with "session" have a starting point of
  // their own.
  await snapshots.capture("session");
  const turn = await log.begin({ kind: "turn" });
  writeFileSync(join(folder, "a"), "// TODO b\n");
  writeFileSync(join(folder, "x.log"), "b");
  writeFileSync(join(folder, "key"), "new");
  await log.end(turn);
  // Changed and staged after the turn's end and outside `app`, so it belongs to the repository's
  // status but not to the turn.
  writeFileSync(join(repo, "b"), "c");
  await git(repo, "add", "b");

  const search = { query: "b", regex: false, caseSensitive: true, wholeWord: false };
  // The turn changed `a` without staging it. Each comparison is a question with its own name, so a
  // finding shows which one is affected.
  const text = (compare: "unstaged" | "staged" | "branch" | "turn" | "session") =>
    [`text of ${compare}`, () => changes.texts({ sessionId, path: "a", compare })] as const;
  const questions: Question[] = [
    ["status", () => changes.status({ sessionId })],
    ["github", () => changes.github({ sessionId })],
    ["todos", () => changes.addedTodos({ sessionId })],
    ["branches", () => changes.branches({ sessionId })],
    ["published", () => changes.amendWarning({ sessionId })],
    ["last message", () => changes.lastMessage({ sessionId })],
    ["changes of the branch", () => changes.branchChanges({ sessionId })],
    ["changes of the turn", () => changes.changedSince({ sessionId, ref: "turn" })],
    ["changes of the session", () => changes.changedSince({ sessionId, ref: "session" })],
    ["preview", () => turns.preview({ sessionId, turn, at: "start" })],
    ["files", () => listRepoFiles(folder)],
    ["search", () => files.search({ sessionId, ...search })],
    ["tree", async () => (await files.listDir({ sessionId, path: "" })).entries.map(({ name }) => name)],
    ...(["unstaged", "staged", "branch", "turn", "session"] as const).map(text),
  ];
  // Leave out the line counts, because they may be null if git fails.
  const textOf = (answer: unknown) =>
    JSON.stringify(answer, (key, value) => (key === "added" || key === "removed" ? undefined : value));
  expect(await findUnreportedGitFailures(sandbox, questions, textOf)).toEqual([]);
}, 120_000);

/*
 * Asks the app's git questions about a real project while git commands fail, and expects that no
 * answer passes such a failure off as an empty result. The test first commits in a card's worktree
 * and leaves open changes there and in the project's folder, so that the questions have something
 * to report.
 */
import { appendFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { findUnreportedGitFailures, git, type Question } from "../../test/bench/index.js";
import { openCardProject } from "../../test/flows/card-work.fixture.js";
import { createAppCaller } from "./app-router.js";

it("doesn't mistake a failure of git for an empty answer, whichever command fails", async () => {
  const { sandbox, ctx, folder, slug, leave } = await openCardProject();
  const app = createAppCaller(ctx);
  const { id: taskId, workspace } = await leave();
  // Commit this change before editing the files below. `--all` takes every tracked file that has
  // changed by then, and the later edits have to stay uncommitted to show up as open changes.
  await appendFile(join(workspace, "a.txt"), "two\n");
  await git(workspace, "commit", "--quiet", "--all", "--message=Two");
  await appendFile(join(workspace, "b.txt"), "two\n");
  await writeFile(join(workspace, "new.txt"), "new\n");
  await appendFile(join(folder, "b.txt"), "three\n");
  const commitHash = await git(folder, "rev-parse", "HEAD");
  const branch = await git(workspace, "branch", "--show-current");

  // Each question has a name, which tells the failing one apart, and a function that asks it anew.
  const questions: Question[] = [
    ["log", () => app.project.gitLog({ slug })],
    ["log of a branch", () => app.project.gitLog({ slug, branch })],
    ["branches", () => app.project.branches({ slug })],
    ["open changes", () => app.project.gitStatus({ slug })],
    ["a commit", () => app.project.gitDiff({ slug, commitHash })],
    ["statistics", () => app.project.gitStats({ slug })],
    ["a folder's origin", () => app.project.checkLocalRepo({ path: folder })],
    ["a card's changes", () => app.session.changes({ slug, taskId })],
    ["a session's files", () => app.coworker.sessionStatus({ slug, cardId: taskId })],
    ["a worktree", () => app.insights.worktreeDetail({ path: workspace })],
    ["its branch", () => app.insights.branchDetail({ dir: folder, names: [branch] })],
    ["its file", () => app.insights.fileDiff({ dir: workspace, file: "b.txt" })],
    ["spare branches", () => app.project.scanStaleGit()],
  ];
  // Ignore answers that say themselves what couldn't be read, because users don't mistake them for empty ones.
  const textOf = (answer: unknown) => {
    // `Object(…)` turns null and undefined into an empty object, so that reading the two fields
    // doesn't throw for such answers.
    const { filesFailure, unread } = Object(answer);
    return filesFailure || unread?.length > 0 ? undefined : JSON.stringify(answer);
  };
  const lies = await findUnreportedGitFailures(sandbox, questions, textOf);
  expect(lies).toEqual([]);
}, 120_000);

import { expect, it } from "vitest";
import type { GitFileChange, GitStatus } from "../../../common/focus/git.js";
import { subscribeDialogs } from "../../kit/dialog-queue.js";
import { githubCompareUrl } from "../model/github-compare-url.js";
import { uncommittedRows } from "./change-rows.js";
import { withDraft } from "./drafts.js";
import { confirmWithoutEdits, saveEdited } from "./edited-texts.js";
import { withRenameSources } from "./file-steps.js";
import { type PullRequest, repairsOf, stateItems } from "./pull-request/texts.js";

/**
 * `from` is left out, not set to undefined, if there is no earlier path.
 */
const change = (path: string, status: string, from?: string): GitFileChange => ({
  ...{ path, status, added: 1, removed: 0 },
  ...(from !== undefined && { from }),
});

it("lists the sections that have files, and gives a file in two of them two keys", () => {
  // a.txt is staged and then changed again, so it belongs under two headings. `untracked` is empty
  // and must not produce one.
  const status: GitStatus = {
    ...{ isRepo: true, branch: "main", upstream: null, ahead: 0, behind: 0, detached: false, lock: false },
    ...{ merging: false, stagedOutside: 0 },
    staged: [change("a.txt", "M")],
    unstaged: [change("a.txt", "M")],
    untracked: [],
    conflicted: [change("b.txt", "U")],
  };
  const rows = uncommittedRows(status);
  const texts = rows.map((row) => (row.kind === "section" ? row.title : `${row.file.path} ${row.opens}`));
  expect(texts).toEqual(["Conflicted", "b.txt file", "Staged", "a.txt staged", "Changes", "a.txt unstaged"]);
  // A set drops duplicates, so equal sizes mean that no two of the six rows share a key.
  expect(new Set(rows.map(({ key }) => key)).size).toBe(rows.length);
});

it("unstages a renamed file under both names, but not the source of a copy", () => {
  // old.txt is both the source of the rename and a changed file itself, but is expected only once.
  const files = [change("new.txt", "R", "old.txt"), change("copy.txt", "C", "a.txt"), change("old.txt", "M")];
  expect(withRenameSources(files)).toEqual(["new.txt", "old.txt", "copy.txt"]);
});

// The columns are the text now, the text at the click, and the result. Unchanged or blank text
// gives way to the draft, while text typed since the click is kept above it.
it.each([
  ["Half a", "Half a", "Draft"],
  ["  ", "Half a", "Draft"],
  ["Half a line\n", "Half a", "Half a line\n\nDraft"],
])("adds a draft without losing typed text: %j", (now, atClick, text) => {
  expect(withDraft(now, atClick, "Draft")).toBe(text);
});

it("describes a pull request, and what the agent can repair", () => {
  const pr: PullRequest = {
    ...{ number: 12, title: "Tax", url: "", state: "OPEN", isDraft: true, headRef: "tax", baseRef: "main" },
    ...{ checks: "fail", reviewDecision: "APPROVED", mergeable: "CONFLICTING", additions: 1, deletions: 1 },
  };
  // The merged case below must drop "draft", although `isDraft` is still true there.
  const texts = (some: PullRequest) => stateItems(some).map(({ text }) => text);
  expect(texts(pr)).toEqual(["draft", "checks failing", "approved", "conflicts with main"]);
  expect(texts({ ...pr, state: "MERGED", reviewDecision: null, mergeable: "UNKNOWN" })).toEqual([
    "merged",
    "checks failing",
  ]);
  expect(repairsOf(pr).map(({ label }) => label)).toEqual([
    "Fix checks with Claude",
    "Resolve conflicts with Claude",
  ]);
});

it("returns the comparison URL of branches with unusual names", () => {
  // Unescaped, `#` would start the fragment and `?` the query, which would cut the branch name
  // short.
  const url = githubCompareUrl("acme/shop", "main", "fix/#12?");
  expect(url).toBe("https://github.com/acme/shop/compare/main...fix%2F%2312%3F?expand=1");
});

it("saves edited files before staging, and stops if one can't be saved", async () => {
  const saved: string[] = [];
  const opened: string[] = [];
  const editors = {
    // `savePaths` returns the paths that could not be saved, which here can only be full.txt.
    dirtyPaths: () => ["a.txt", "b.txt", "full.txt"],
    savePaths: async (paths: readonly string[]) => {
      saved.push(...paths);
      return paths.filter((path) => path === "full.txt");
    },
    openFile: (path: string) => void opened.push(path),
  };
  // saved.txt has no unsaved edits, so only a.txt is saved.
  expect(await saveEdited(editors, ["a.txt", "saved.txt"])).toBe(true);
  expect([saved, opened]).toEqual([["a.txt"], []]);
  // b.txt is saved, but the one failure is enough for false, and the file that failed is opened.
  expect(await saveEdited(editors, ["b.txt", "full.txt"])).toBe(false);
  expect(opened).toEqual(["full.txt"]);

  expect(await confirmWithoutEdits(editors, ["saved.txt"])).toBe(true);
  // Not awaited, because this call asks a question that the test doesn't answer.
  void confirmWithoutEdits(editors, ["a.txt", "saved.txt"]);
  const questions: string[] = [];
  // The last parentheses end the subscription at once, so the test relies on the queue being
  // passed during the subscribing call.
  subscribeDialogs((queue) => questions.push(...queue.map(({ message }) => message)))();
  expect(questions).toEqual(["a.txt has unsaved edits that are not in this commit."]);
});

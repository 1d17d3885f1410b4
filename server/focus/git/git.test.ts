/*
 * Tests the git procedures through the same caller that the app's router provides, with real
 * repositories in a sandbox. `open` creates a repository, approves it and starts a session in it,
 * so it has to run before `write` or any call that needs `sessionId`. Tests then change files or
 * run git directly, call a procedure, and check both its answer and what git itself reports. Calls
 * to `gh` get prepared answers from `answerTool`. The first block runs twice, to show that a
 * user's git settings don't change the results.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import {
  answerTool,
  git,
  makeRepo,
  openSandbox,
  type Sandbox,
  toolCalls,
} from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import type { ServerContext } from "../../api/context.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { approveFolder, folderTrustState } from "../../store/trust/folder-trust.js";
import { FocusLockedError } from "../errors.js";
import { askGit } from "./ask-git.js";

let sandbox: Sandbox;
let ctx: ServerContext;
/**
 * The part of the app's caller that contains the git procedures, so inputs and errors take the
 * same way as in a real request.
 */
let focus: ReturnType<typeof createAppCaller>["focus"]["git"];
let repo: string;
/**
 * Equals `repo` unless `open` gets a subfolder. The session and `write` use this path, whereas
 * `git` calls often use `repo`.
 */
let folder: string;
let sessionId: string;

/** Opens a session in a folder of the repository. The user has allowed the repository. */
async function open(options: Parameters<typeof makeRepo>[0] = {}, below = "") {
  repo = await makeRepo({ sandbox, ...options });
  folder = join(repo, below);
  const { fingerprint } = await folderTrustState(repo);
  await approveFolder(repo, fingerprint);
  const store = await ctx.getFocusStore();
  sessionId = (await store.createFrom("", { workingProjectDir: folder })).id;
}

// Replaces the sandbox, context and caller before each test. `repo`, `folder` and `sessionId`
// still have their old values until the test calls `open`.
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  ctx = createServerContext(defaultConfig());
  focus = createAppCaller(ctx).focus.git;
});

const write = (path: string, text: string) => writeFileSync(join(folder, path), text);
/**
 * Shortens entries to strings such as "M a b.txt", so that an assertion shows letters, paths and
 * order at a glance.
 */
const names = (list: { path: string; status: string }[]) =>
  list.map(({ path, status }) => `${status} ${path}`);

/** Git settings that users have, and that could change git's output. */
const SETTINGS = {
  "nothing set": "",
  "everything set": `
[diff]
  mnemonicPrefix = true
  renames = copies
  noprefix = true
  suppressBlankEmpty = true
  interHunkContext = 5
[status]
  aheadBehind = false
  showUntrackedFiles = no
  renames = false
  relativePaths = false
[submodule]
  recurse = true
[push]
  default = upstream
[pull]
  rebase = true
[core]
  quotePath = false
[color]
  ui = always
[merge]
  ff = only
[branch]
  autoSetupMerge = always
`,
};

// Runs the tests of this block once for each entry of `SETTINGS`, with its key in the title.
describe.each(Object.entries(SETTINGS))("with %s by the user", (_, settings) => {
  beforeEach(() => {
    const config = join(sandbox.env.HOME ?? "", ".gitconfig");
    // Appends to the file if there is one, so that settings already in it stay in force.
    writeFileSync(config, `${existsSync(config) ? readFileSync(config, "utf8") : ""}${settings}`);
  });

  // Covers names with spaces and non-ASCII letters, a rename, and one file with both staged and
  // unstaged changes.
  it("shows the changes of a subfolder with paths relative to it", async () => {
    const files = {
      "top.txt": "t",
      "src/a b.txt": "1\n2\n3\n4\n",
      "src/old ä.txt": "x\ny\nz\n",
      "src/c": "c",
    };
    await open({ files }, "src");
    // Lies outside the session's folder. The exact list of unstaged files below fails if this
    // change shows up.
    writeFileSync(join(repo, "top.txt"), "changed");
    // The file has three versions from here on: four lines in the commit, five in the index, and
    // one on disk. The staged change therefore adds one line, and the unstaged one removes four.
    write("a b.txt", "1\n2\n3\n4\n5\n");
    await git(folder, "add", "a b.txt");
    write("a b.txt", "1\n");
    await git(folder, "mv", "old ä.txt", "new.txt");
    write("untracked", "");
    const status = await focus.status({ sessionId });
    expect(status).toMatchObject({ isRepo: true, branch: "main", detached: false, lock: false });
    expect(names(status.staged)).toEqual(["M a b.txt", "R new.txt"]);
    expect(status.staged).toMatchObject([
      { added: 1, removed: 0 },
      { from: "old ä.txt", added: 0 },
    ]);
    expect(status.unstaged).toMatchObject([{ path: "a b.txt", added: 0, removed: 4 }]);
    // The untracked file must be listed even with `showUntrackedFiles = no` in the user's
    // settings.
    expect(names(status.untracked)).toEqual(["? untracked"]);
    // Only the new name is given, but the rename also staged the removal of the old file. If that
    // stayed in the index, the old name would appear in the next line's output.
    await focus.unstage({ sessionId, paths: ["new.txt"] });
    expect(await git(folder, "diff", "--cached", "--name-only", "--no-color")).toBe("src/a b.txt");
  });

  it("finds the TODO markers that were added since the last commit", async () => {
    await open({ files: { "a.ts": "// TODO old\n\nx\n", "long.ts": "x\n" } });
    write("a.ts", "1\n// TODO old\n\nx\n// FIXME new\n");
    write("long.ts", "y\n");
    // This file is untracked, so a plain diff wouldn't contain its marker.
    write("b.ts", "x\n// HACK here\n");
    expect(await focus.addedTodos({ sessionId })).toEqual([
      { path: "a.ts", line: 5, text: "// FIXME new", tag: "FIXME" },
      { path: "b.ts", line: 2, text: "// HACK here", tag: "HACK" },
    ]);
  });

  it("finds conflict markers in all kinds of files, and ignores underlined headings", async () => {
    // The attribute `-diff` makes git treat the lock file as binary, and a search would then
    // report no line numbers unless told to read it as text.
    const files = { "a.md": "one", "b.svg": "one", "c.lock": "one", ".gitattributes": "*.lock -diff" };
    await open({ files, run: ["checkout -q -b other"] });
    const rewrite = async (text: string) => {
      for (const name of ["a.md", "b.svg", "c.lock"]) write(name, `Heading\n=======\n${text}\n`);
      await git(repo, "commit", "-qam", text);
    };
    await rewrite("theirs");
    await git(repo, "checkout", "-q", "main");
    await rewrite("mine");
    // The merge is meant to fail with conflicts, so its error is ignored. `--no-ff` overrides the
    // setting `ff = only`, with which git would refuse to merge at all.
    await git(repo, "merge", "--no-ff", "other").catch(() => undefined);
    const find = (path: string) => focus.conflictMarkers({ sessionId, path });
    expect(await Promise.all(["a.md", "b.svg", "c.lock"].map(find))).toEqual([
      [3, 7],
      [3, 7],
      [3, 7],
    ]);
    // The row of "=" under the heading is all that is left, and it doesn't count. A deleted file
    // gives an empty list instead of an error.
    write("a.md", "Heading\n=======\nboth\n");
    rmSync(join(folder, "b.svg"));
    expect(await Promise.all(["a.md", "b.svg"].map(find))).toEqual([[], []]);
  });

  // The branch tracks `origin/main`, and one of the settings has `push.default = upstream`. A
  // plain `git push` would then add the commit to the remote's main.
  it("pushes a branch that started from the remote's main under its own name", async () => {
    await open({ origin: true, run: ["checkout -q -b a/b origin/main"] });
    const origin = await git(repo, "remote", "get-url", "origin");
    // Remembers the commit of the remote's main, to prove below that the push left it alone.
    const before = await git(origin, "rev-parse", "main");
    write("one", "1\n");
    write("two", "2\n");
    // Leaves "two" untracked, so that the pushed commit must contain "one" and nothing else.
    await focus.stage({ sessionId, paths: ["one"] });
    expect(await focus.commit({ sessionId, message: "Add one", amend: false })).toMatchObject({ ok: true });
    expect(await focus.status({ sessionId })).toMatchObject({ upstream: "origin/main", ahead: 1 });
    const url = "https://example.test/pull/1";
    // The answer has a line of progress before the link. `openPr` must pick out the link and not
    // return the whole text.
    answerTool(sandbox, { tool: "gh", args: ["pr", "create"], stdout: `Creating…\n${url}\n` });
    const opened = await focus.openPr({ sessionId, title: "One", body: "", base: "main", draft: false });
    expect(opened).toEqual({ ok: true, url, output: "" });
    // Nothing in this test has pushed explicitly, so `openPr` must have done it, and to the
    // branch's own name.
    expect(await git(origin, "rev-parse", "main")).toBe(before);
    expect(await git(origin, "show", "--name-only", "--format=%s", "refs/heads/a/b")).toBe("Add one\n\none");
    // The upstream has moved from `origin/main` to the new remote branch, so later pushes go there
    // too.
    expect(await focus.branches({ sessionId })).toContainEqual(
      expect.objectContaining({ name: "a/b", current: true, upstream: "origin/a/b" }),
    );
  });
});

it("reports an error if git refuses to read the folder", async () => {
  await open();
  // Git has this variable for its own tests. It makes git act as if the repository belonged to
  // another user.
  vi.stubEnv("GIT_TEST_ASSUME_DIFFERENT_OWNER", "1");
  await expect(focus.status({ sessionId })).rejects.toThrow("detected dubious ownership");
  // Restores the environment first, so that the next error can come only from the deleted folder.
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
  await expect(focus.status({ sessionId })).rejects.toMatchObject({
    code: "NOT_FOUND",
    message: "Working directory not found",
  });
});

it("works before the first commit", async () => {
  // An orphan branch has no commit, so HEAD can't be resolved although the repository has a
  // history.
  await open({ files: {}, run: ["checkout -q --orphan next"] });
  write("a.ts", "// TODO one\n");
  await focus.stage({ sessionId, paths: ["a.ts"] });
  expect(await focus.addedTodos({ sessionId })).toMatchObject([{ path: "a.ts", line: 1 }]);
  // There is no commit from which to restore the index entry, so unstaging must remove it. The
  // file then counts as untracked again.
  expect(await focus.unstage({ sessionId, paths: ["a.ts"] })).toMatchObject({ ok: true });
  expect(await focus.status({ sessionId })).toMatchObject({ staged: [], untracked: [{ path: "a.ts" }] });
});

it("reports a git command that was stopped as an error, not as a refusal", async () => {
  await open();
  // An alias that starts with "!" runs a shell command. This one takes 20 seconds, far more than
  // the limit of 100 milliseconds in the next line.
  const slow = ["-c", "alias.wait=!sleep 20", "wait"];
  await expect(askGit(repo, slow, 100)).rejects.toThrow("Git did not answer within 0.1 seconds.");
});

describe("staged text", () => {
  // Reads both texts of a file. Tests also take the index id and line endings from the answer,
  // which `setIndexText` needs.
  const sides = (path: string, compare: "staged" | "unstaged" = "unstaged") =>
    focus.texts({ sessionId, path, compare });

  it("stages one hunk, and refuses if the staged text has changed since", async () => {
    await open({ files: { "f.txt": "a\nb\nc\n" } });
    write("f.txt", "A\nb\nC\n");
    const { indexId: baseId, indexEol: eol, original, modified } = await sides("f.txt");
    expect([original, modified]).toEqual(["a\nb\nc\n", "A\nb\nC\n"]);
    // Contains the first change but not the second, as if the user had staged only the upper hunk.
    const stage = () => focus.setIndexText({ sessionId, path: "f.txt", text: "A\nb\nc\n", baseId, eol });
    // Both calls start from the same `baseId`. Whichever comes first changes the index entry, so
    // the other must be refused, and its error must name the entry that is there now.
    const answers = await Promise.allSettled([stage(), stage()]);
    const currentId = (await sides("f.txt")).indexId;
    expect(answers.filter(({ status }) => status === "fulfilled")).toHaveLength(1);
    expect(answers.find(({ status }) => status === "rejected")).toMatchObject({
      reason: { code: "CONFLICT", cause: { cause: { type: "INDEX_CONFLICT", currentId } } },
    });
    // The `git` helper drops the last line break, which is why the expected text has none.
    expect(await git(repo, "show", ":f.txt")).toBe("A\nb\nc");
  });

  /** Parts of a file, each before and after a change. */
  const PARTS = [
    ["one\n", "one\n"],
    ["two\n", "TWO\n2\n"],
    ["", "in between\n"],
    ["three\n", ""],
    ["end", "the end\n"],
  ] as const;

  // `before` says what was committed: the old text if it is left out, an empty file for "empty",
  // and no file for "none". `crlf` applies to the file on disk, and `run` can make git convert it.
  it.each<[string, { crlf?: boolean; before?: "none" | "empty"; run?: string[]; mode?: number }]>([
    ["a file", {}],
    ["one with CRLF", { crlf: true }],
    ["one with CRLF that git keeps without", { crlf: true, run: ["config core.autocrlf true"] }],
    ["a new program", { before: "none", mode: 0o755 }],
    ["a new file with CRLF", { before: "none", crlf: true }],
    [
      "a new file with CRLF that git keeps without",
      { before: "none", crlf: true, run: ["config core.autocrlf true"] },
    ],
    ["a file that was empty", { before: "empty", crlf: true }],
    ["one that git keeps without CRLF", { before: "empty", crlf: true, run: ["config core.autocrlf true"] }],
  ])(
    "has the same result as `git add` after %s was staged hunk by hunk",
    async (_, { crlf, before, run, mode = 0o644 }) => {
      // Builds the file with some parts changed and the others still old. With `before` set there
      // is no old text, so unchanged parts are empty.
      const textOf = (isNew: (part: number) => boolean) =>
        PARTS.map(([old, now], part) => (isNew(part) ? now : before ? "" : old)).join("");
      const onDisk = (text: string) => (crlf ? text.replaceAll("\n", "\r\n") : text);
      await open({ files: { other: "" }, run });
      if (before !== "none") {
        write("f", onDisk(textOf(() => false)));
        await git(repo, "add", "f");
        await git(repo, "commit", "-qm", "Before");
      }
      write("f", onDisk(textOf(() => true)));
      chmodSync(join(folder, "f"), mode);
      const staged = new Set<number>();
      // This order isn't that of the file, so hunks are staged both above and below earlier ones.
      // After the first round, a file with old text reads "one", "two", "end", because part 3
      // removes "three".
      for (const part of [3, 0, 4, 2, 1]) {
        staged.add(part);
        // Has to be read anew in each round, because staging a hunk gives the file another index
        // id. The line endings can become known only once there is staged text.
        const { indexId: baseId, indexEol: eol } = await sides("f");
        const text = textOf((one) => staged.has(one));
        await focus.setIndexText({ sessionId, path: "f", text, baseId, eol });
      }
      // This output has the file's mode and the id of its content. Comparing it also reveals a
      // wrong line ending, a missing last line break or a lost executable bit, which the texts
      // alone wouldn't show.
      const ours = await git(repo, "ls-files", "-s", "f");
      await git(repo, "add", "f");
      expect(ours).toBe(await git(repo, "ls-files", "-s", "f"));
    },
  );

  it("distinguishes an unchanged file from one with only a new mode or new line endings", async () => {
    await open({ files: { same: "a\n", mode: "a\n", ends: "a\n" } });
    // Neither this change nor the next one alters the text that a diff shows, since line endings
    // are normalized for display. Only git can tell that there is something to stage.
    chmodSync(join(folder, "mode"), 0o755);
    write("ends", "a\r\n");
    const unchanged = (compare: "staged" | "unstaged") =>
      Promise.all(["same", "mode", "ends"].map(async (path) => (await sides(path, compare)).isUnchanged));
    expect(await unchanged("unstaged")).toEqual([true, false, false]);
    expect(await unchanged("staged")).toEqual([true, true, true]);
    // Moves both changes into the index, so the two comparisons swap their answers while "same"
    // stays unchanged in both.
    await git(repo, "add", "mode", "ends");
    expect(await unchanged("unstaged")).toEqual([true, true, true]);
    expect(await unchanged("staged")).toEqual([true, false, false]);
  });

  it("stages symlinks and filtered files only as a whole", async () => {
    const files = {
      t1: "one\n",
      t2: "two\n",
      "big.bin": "pointer\n",
      ".gitattributes": "*.bin filter=big\n",
    };
    await open({ files });
    // The index gets a link to t1, and the one on disk then points to t2. The diff must show these
    // targets and not the contents of t1 and t2.
    symlinkSync("t1", join(folder, "link"));
    await git(repo, "add", "link");
    rmSync(join(folder, "link"));
    symlinkSync("t2", join(folder, "link"));
    write("big.bin", "all of it\n");
    expect(await sides("link")).toMatchObject({ original: "t1", modified: "t2", writable: false });
    expect(await sides("big.bin")).toMatchObject({ writable: false });
    for (const path of ["link", "big.bin"]) {
      // Passes the current id, so the refusal can't come from an outdated `baseId`.
      const { indexId: baseId } = await sides(path);
      const staged = focus.setIndexText({ sessionId, path, text: "x", baseId, eol: "lf" });
      await expect(staged).rejects.toThrow("Only the whole file can be staged");
    }
  });

  it("doesn't show a file as new if the turn's snapshot is missing", async () => {
    await open({ files: { "f.txt": "a\n" } });
    const { snapshots } = await (await ctx.getFocusWorkspace()).recordsOf({
      id: sessionId,
      workingProjectDir: folder,
    });
    // The snapshot contains "f.txt" but not "new", which is written after it. The two answers
    // below show this difference while the snapshot exists.
    await snapshots.capture("turn");
    write("new", "");
    const turn = (path: string) => focus.texts({ sessionId, path, compare: "turn" });
    expect([await turn("new"), await turn("f.txt")]).toMatchObject([
      { originalExists: false },
      { originalExists: true },
    ]);
    await snapshots.drop(["turn"]);
    // The file existed all along. Without the error, it would look as new as a file that the turn
    // had created.
    await expect(turn("f.txt")).rejects.toMatchObject({
      code: "BAD_REQUEST",
      message: "That snapshot is gone",
    });
  });

  it("distinguishes an unreadable version from a missing one", async () => {
    await open({ files: { "f.txt": "a\n" } });
    write("new", "");
    // An untracked file is in neither the commit nor the index, so both sides are missing and that
    // is no error.
    expect(await sides("new", "staged")).toMatchObject({ originalExists: false, modifiedExists: false });
    const id = await git(repo, "rev-parse", "HEAD:f.txt");
    // Deletes the stored content of the file: an id that begins with "ab12" is kept in the folder
    // "ab" under the rest of its name. The index still refers to it, so git finds an entry that it
    // can't read.
    rmSync(join(repo, ".git/objects", id.slice(0, 2), id.slice(2)), { force: true });
    await expect(sides("f.txt")).rejects.toMatchObject({ code: "INTERNAL_SERVER_ERROR" });
  });
});

describe("while a commit or an agent is running", () => {
  it("stages nothing while a commit hook is running", async () => {
    await open();
    const hook = join(repo, ".git/hooks/pre-commit");
    mkdirSync(join(repo, ".git/hooks"), { recursive: true });
    // The hook reports that it has started by creating "begun", and then waits for "go". The
    // commit stays unfinished for as long as the test needs.
    const script = `#!/bin/sh\ntouch ${sandbox.root}/begun\nwhile [ ! -e ${sandbox.root}/go ]; do sleep 0.02; done\n`;
    writeFileSync(hook, script, { mode: 0o755 });
    // Approves the repository again with a newly read fingerprint, because the hook was added
    // after `open` had approved it.
    const { fingerprint } = await folderTrustState(repo);
    await approveFolder(repo, fingerprint);
    write("one", "");
    await focus.stage({ sessionId, paths: ["one"] });
    // Isn't awaited here, because it can't finish before the test creates "go".
    const commit = focus.commit({ sessionId, message: "One", amend: false });
    // Without this wait, the calls below could run before the commit has taken its lock, and would
    // then succeed.
    await expect.poll(() => existsSync(join(sandbox.root, "begun"))).toBe(true);
    write("two", "");
    const refusal = "A commit is running. Try again when it is finished.";
    await expect(focus.stage({ sessionId, paths: ["two"] })).rejects.toThrow(refusal);
    await expect(focus.createBranch({ sessionId, name: "next" })).rejects.toThrow(refusal);
    writeFileSync(join(sandbox.root, "go"), "");
    expect(await commit).toMatchObject({ ok: true });
    expect(await focus.stage({ sessionId, paths: ["two"] })).toMatchObject({ ok: true });
  });

  it("changes nothing while an agent is working", async () => {
    await open({ origin: true, files: { "f.txt": "a\n" }, run: ["branch other"] });
    write("f.txt", "b\n");
    const workspace = await ctx.getFocusWorkspace();
    // Stands in for an agent at work by refusing each check, so no real agent is needed.
    workspace.assertUnlocked = async () => {
      throw new FocusLockedError();
    };
    const paths = ["f.txt"];
    const merge = { number: 1, method: "merge" as const, deleteBranch: true };
    // The attempts are functions, so each one starts only after the one before it has been
    // refused.
    for (const attempt of [
      () => focus.stage({ sessionId, paths }),
      () => focus.discard({ sessionId, paths }),
      () => focus.commit({ sessionId, message: "x", amend: false }),
      () => focus.switch({ sessionId, name: "other" }),
      () => focus.pull({ sessionId }),
      () => focus.prMerge({ sessionId, ...merge }),
    ])
      await expect(attempt()).rejects.toMatchObject({ cause: { cause: { type: "FOCUS_LOCKED" } } });
    // A merge changes the remote, so the refusal must come before `gh` is called.
    expect(toolCalls(sandbox, "gh")).toEqual([]);
    expect(await git(repo, "status", "--porcelain", "--branch")).toBe("## main...origin/main\n M f.txt");
    // Fetching is still allowed, because it changes neither the index nor the files in the folder.
    expect(await focus.fetch({ sessionId })).toMatchObject({ ok: true });
  });
});

it("doesn't switch branches while an agent works in another part of the repository", async () => {
  await open({ files: { "web/a": "", "api/b": "" }, run: ["branch other"] }, "web");
  const workspace = await ctx.getFocusWorkspace();
  const working = join(repo, "api");
  // Counts a folder as locked if the agent's path begins with it. That is true for the
  // repository's root and false for "web", so staging in "web" works, while a switch, which
  // concerns the whole repository, is refused.
  workspace.isLocked = async (path) => working.startsWith(path);
  const paths = ["a"];
  expect(await focus.stage({ sessionId, paths })).toMatchObject({ ok: true });
  await expect(focus.switch({ sessionId, name: "other" })).rejects.toThrow("Claude is working");
  expect(await git(repo, "branch", "--show-current")).toBe("main");
});

describe("branches and remotes", () => {
  it.each(["-x", "+main", "a..b", "@{-1}", ""])("refuses the branch name %j", async (name) => {
    // Checking out "first" and then "main" gives "@{-1}" a meaning. Git would accept it as the
    // name "first", and only comparing the output reveals that.
    await open({ run: ["checkout -q -b first", "checkout -q main"] });
    await expect(focus.switch({ sessionId, name })).rejects.toMatchObject({
      code: "BAD_REQUEST",
      message: `"${name}" is not a valid branch name`,
    });
  });

  it("switches, creates and deletes branches, and reports unmerged work", async () => {
    // A tag and a branch share a name. Switching must choose the branch, and the list must show it
    // as "2.0" without a prefix.
    await open({ run: ["tag 2.0", "branch 2.0"] });
    expect(await focus.switch({ sessionId, name: "2.0" })).toMatchObject({ ok: true });
    expect((await focus.branches({ sessionId })).map(({ name, current }) => [name, current])).toEqual([
      ["2.0", true],
      ["main", false],
    ]);
    await expect(focus.createBranch({ sessionId, name: "n", start: "gone" })).rejects.toThrow(
      '"gone" is not a commit or branch',
    );
    expect(await focus.createBranch({ sessionId, name: "next", start: "main" })).toMatchObject({ ok: true });
    // This commit exists only on "next", which makes the branch unmerged.
    write("w", "");
    await git(repo, "add", "w");
    await git(repo, "commit", "-qm", "w");
    // Git refuses to delete the branch that is checked out, so leave it first.
    await focus.switch({ sessionId, name: "main" });
    const remove = (force: boolean) => focus.deleteBranch({ sessionId, name: "next", force });
    expect(await remove(false)).toMatchObject({ ok: false, unmerged: true });
    expect(await remove(true)).toMatchObject({ ok: true, unmerged: false });
  });

  it("refuses to switch branches if that would leave commits on no branch", async () => {
    // The commit "Loose" is made on a detached HEAD, so no branch contains it.
    await open({ run: ["branch next", "checkout -q --detach", "commit -q --allow-empty -m Loose"] });
    const change = () => focus.switch({ sessionId, name: "next" });
    expect(await change()).toEqual({
      ok: false,
      output: expect.stringContaining("has commits on no branch"),
    });
    // The new branch starts at the loose commit and keeps it, after which the same switch is
    // allowed.
    expect(await focus.createBranch({ sessionId, name: "kept" })).toMatchObject({ ok: true });
    expect(await change()).toMatchObject({ ok: true });
  });

  it.each(["origin", "acme"])(
    "pushes a branch that tracks another branch of %s to one with its own name",
    async (remote) => {
      // With `push.default upstream` and a branch that tracks main, a plain push would go to main.
      // The second case shows that the remote needn't be called origin.
      const run = [
        "config push.default upstream",
        ...(remote === "origin" ? [] : [`remote rename origin ${remote}`]),
        `checkout -q -b next ${remote}/main`,
        "commit -q --allow-empty -m N",
      ];
      await open({ origin: true, run });
      const origin = await git(repo, "remote", "get-url", remote);
      const before = await git(origin, "rev-parse", "main");
      // The first push creates the remote branch and makes it the upstream. The second one must
      // find it there and simply add to it.
      for (const message of ["One", "Two"]) {
        await git(repo, "commit", "-q", "--allow-empty", "-m", message);
        expect(await focus.push({ sessionId })).toMatchObject({ ok: true });
        expect(await git(origin, "log", "-1", "--format=%s", "next")).toBe(message);
      }
      expect(await git(origin, "rev-parse", "main")).toBe(before);
      expect(await focus.status({ sessionId })).toMatchObject({ upstream: `${remote}/next`, ahead: 0 });
    },
  );

  it("pushes to the remote team/ann that the branch follows, even if another remote is called team", async () => {
    // The upstream reads "team/ann/main". Cutting it at the first slash would give the remote
    // "team", whose address leads nowhere, so the push would fail.
    const run = ["remote rename origin team/ann", "remote add team gone", "commit -q --allow-empty -m N"];
    await open({ origin: true, run });
    expect(await focus.push({ sessionId })).toMatchObject({ ok: true });
  });

  it("fast-forwards, and explains how to merge other people's commits, but not the user's own amended ones", async () => {
    await open({ origin: true });
    const other = await makeRepo({ sandbox });
    const origin = await git(repo, "remote", "get-url", "origin");
    // Adds a commit to the remote's main from a second repository. It starts from the remote's
    // latest state, so its own push is accepted.
    const commitElsewhere = async (name: string) => {
      await git(other, "fetch", "-q", origin, "main");
      await git(other, "reset", "-q", "--hard", "FETCH_HEAD");
      writeFileSync(join(other, name), "");
      await git(other, "add", name);
      await git(other, "commit", "-qm", name);
      await git(other, "push", "-q", origin, "HEAD:main");
    };
    await commitElsewhere("theirs");
    expect(await focus.pull({ sessionId })).toMatchObject({ ok: true, diverged: false });
    expect(existsSync(join(folder, "theirs"))).toBe(true);
    // From here on, both sides have a commit that the other lacks, so a fast-forward is no longer
    // possible.
    await git(repo, "commit", "-q", "--allow-empty", "-m", "mine");
    await commitElsewhere("more");
    const output =
      "You and others have both committed to main. Type `git pull --no-rebase --no-edit` in the Shell to join them.";
    const parted = { ok: false, diverged: true, output };
    // Push before and after the others' commit has been fetched.
    expect(await focus.push({ sessionId })).toMatchObject(parted);
    expect(await focus.pull({ sessionId })).toMatchObject(parted);
    expect(await focus.push({ sessionId })).toMatchObject(parted);
    // Runs the command that the message suggests, to show that a push works afterwards.
    await git(repo, "pull", "-q", "--no-rebase", "--no-edit");
    expect(await focus.push({ sessionId })).toMatchObject({ ok: true, diverged: false });

    // Rewrites a commit that has already been pushed. The histories differ again, but the commit
    // missing here is the user's own, so the advice to merge must not appear.
    await git(repo, "commit", "-q", "--amend", "-m", "Mine again");
    for (const step of [focus.push, focus.pull]) {
      const answer = await step({ sessionId });
      expect([answer.ok, answer.diverged, answer.output]).toEqual([
        false,
        false,
        expect.stringContaining("fast-forward"),
      ]);
    }
    // In a shell, the semicolon would end the command, so the suggested one must have the name in
    // quotes.
    const name = "its;new";
    await git(repo, "push", "-q", "origin", `origin/main:refs/heads/${name}`);
    // Starts one commit back and without an upstream. The branch therefore lacks commits of its
    // remote namesake, and the suggested command must name both remote and branch.
    await git(repo, "checkout", "-q", "--no-track", "-b", name, "HEAD~");
    await git(repo, "commit", "-q", "--allow-empty", "-m", "Mine too");
    expect(await focus.push({ sessionId, setUpstream: name })).toMatchObject({
      ...{ ok: false, diverged: true },
      output: expect.stringContaining(`\`git pull --no-rebase --no-edit origin '${name}'\``),
    });
  });

  it.each([
    [
      "MERGED",
      {
        ok: true,
        note: expect.stringMatching(/^#7 is merged; its branch main is still here\. gh said: fatal/),
      },
    ],
    ["OPEN", { ok: false, output: "fatal: 'main' is already checked out" }],
  ])("reports the result for a pull request that is %s after gh failed", async (state, expected) => {
    await open({ origin: true });
    const stderr = "fatal: 'main' is already checked out";
    // `gh` can fail after the merge itself has succeeded, for example when it cleans up the local
    // branch. Its exit code therefore doesn't settle the result, and the state from `gh pr view`
    // decides.
    answerTool(sandbox, { tool: "gh", args: ["pr", "merge"], exit: 1, stderr });
    answerTool(sandbox, {
      tool: "gh",
      args: ["pr", "view"],
      stdout: JSON.stringify({ state, headRefName: "main" }),
    });
    const merge = { sessionId, number: 7, method: "squash", deleteBranch: true } as const;
    expect(await focus.prMerge(merge)).toMatchObject(expected);
  });

  it("doesn't show the pull request of another branch", async () => {
    // `gh` reads a bare number as that of a pull request, so a lookup for this branch finds number
    // 123. Its head is the branch "else", so it must not be shown here.
    await open({ run: ["checkout -q -b 123"] });
    const pr = { number: 123, title: "T", url: "u", headRefName: "else", baseRefName: "main" };
    answerTool(sandbox, { tool: "gh", args: ["pr", "view"], stdout: JSON.stringify(pr) });
    expect(await focus.pr({ sessionId })).toMatchObject({ branch: "123", lookup: { kind: "ok", pr: null } });
    // The newer answer replaces the one above for the same command. A missing login must be
    // reported as such, and not as a branch without a pull request.
    answerTool(sandbox, { tool: "gh", args: ["pr", "view"], exit: 1, stderr: "run gh auth login" });
    expect(await focus.pr({ sessionId })).toMatchObject({ lookup: { kind: "not-authed" } });
  });
});

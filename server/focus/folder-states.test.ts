/*
 * Puts working folders into awkward states, lets a scripted agent turn change them, and then sends
 * the same questions and changes through the API for each one. `STATES` supplies the folder, the
 * shell script and some expected answers. The turn is recorded in the session's log, the questions
 * follow, and the changes run last, from unstaging to staging. Around each change, the files are
 * compared by git object id, so that content which left the folder must still exist in the
 * snapshots or the repository. Answers and errors gather in one record, which is checked at the
 * end.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { lstatSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import { defaultConfig } from "../../common/records/default-config.js";
import { answerTool, git, makeRepo, openSandbox, type Sandbox } from "../../test/bench/index.js";
import { createAppCaller } from "../api/app-router.js";
import { createServerContext } from "../boot/create-server-context.js";
import { wait } from "../lib/wait.js";
import { approveFolder, folderTrustState } from "../store/trust/folder-trust.js";

/**
 * The `make` functions in `STATES` read this only when they are called, so the table can be built
 * before any sandbox exists.
 */
let sandbox: Sandbox;
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
});

interface State {
  /** Creates the working folder and returns its path. */
  make(): Promise<string>;
  /** What the agent does in the folder, as a shell script. */
  turn: string;
  /** Some of the expected results, by the name of the question or step. */
  answers: Record<string, unknown>;
  /** Whether the user hasn't allowed the folder yet, so that git must not run in it. */
  isStrange?: true;
}

function fill(folder: string, files: Record<string, string>): string {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
  return folder;
}

const repoWith = (files: Record<string, string>) => makeRepo({ sandbox, files });
/**
 * `toMatchObject` compares arrays by length and order, so `paths("new")` demands exactly one entry
 * but leaves its other fields open.
 */
const paths = (...names: string[]) => names.map((path) => expect.objectContaining({ path }));

/**
 * The keys of `answers` must be names that the test passes to `ask` or `step`, such as "status" or
 * "discard lib". A name that is never asked is missing from the record and fails the comparison.
 */
const STATES: Record<string, State> = {
  "a plain folder": {
    make: async () => fill(join(sandbox.root, "work"), { a: "a", "b/c": "c" }),
    turn: "echo 2 > a; rm -r b; echo new > new",
    answers: { todos: "BAD_REQUEST This folder is not a Git repository.", all: { paths: ["a", "new"] } },
  },
  "a part of a repository": {
    // The repository's root is the parent of the working folder. The turn moves `top` into the
    // folder and unstages only its new name, so the deletion of `../top` stays staged: nothing
    // inside the folder, one change outside.
    make: async () => join(await repoWith({ "app/a": "a", "app/b/c": "c", top: "t" }), "app"),
    turn: "echo 2 > a; rm -r b; echo new > new; git mv ../top moved; git restore --staged moved",
    answers: { status: { staged: [], stagedOutside: 1 } },
  },
  "a folder that an outer repository ignores": {
    // The outer `.gitignore` excludes the whole folder, yet its files must still be listed and
    // searched. The inner one covers `.env`, but no longer covers it once the turn has renamed it.
    make: async () =>
      fill(join(await repoWith({ ".gitignore": "out/\n" }), "out/app"), {
        ...{ a: "a", ".env": "key", ".gitignore": ".env\n", "specs/one.md": "# One" },
      }),
    turn: "mv .env settings.env; echo new > new",
    answers: {
      all: { paths: expect.arrayContaining(["a", "new"]) },
      search: { files: paths("new") },
      specs: [{ title: "One" }],
    },
  },
  "repositories inside, one of them a submodule": {
    make: async () => {
      const lib = await repoWith({ x: "x" });
      const repo = await repoWith({ a: "a" });
      // Git refuses to clone a submodule from a local path by default, so the file protocol is
      // allowed for this one command.
      await git(repo, "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", lib, "lib");
      await git(repo, "commit", "--quiet", "--message=Lib");
      // Added after the last commit, so the outer repository doesn't track it. The turn deletes
      // its `.git`, which turns `old/work` into an ordinary untracked file whose text is older
      // than the turn. That is why a restore must leave it in place.
      await makeRepo({ at: join(repo, "old"), files: { work: "unpushed" } });
      return repo;
    },
    turn: `git init -q deep/app; cd deep/app; echo 1 > one; git add one; git commit -qm one; cd ../..
      git init -q fresh; cd lib; echo 2 > x; git commit -qam two; cd ..; rm -rf old/.git; echo 1 > a`,
    answers: {
      status: {
        unstaged: [{ path: "a" }, { path: "lib", isRepository: true }],
        untracked: [{ path: "deep/app", isRepository: true }, { path: "fresh" }, { path: "old/work" }],
      },
      "unstaged lib": { original: expect.stringMatching(/^Subproject commit \w{40}\n$/), isRepository: true },
      "unstaged deep/app": { originalExists: false, modified: expect.stringMatching(/^Subproject commit/) },
      "turn old/work": { originalExists: false, isOlder: true },
      repositories: ["", "deep/app", "fresh"],
      restore: { ok: true, paths: [{ path: "a" }, { path: "old/work", stays: true }] },
      "discard lib": { ok: false, output: "lib is a repository of its own; discard its changes there." },
      stage: {
        ok: true,
        note: expect.stringMatching(/^deep\/app, fresh were left out: they are repositories/),
      },
    },
  },
  "before the first commit": {
    make: async () => {
      // An orphan branch has no commit, so `HEAD` names no object. `a` is staged and `b` is
      // untracked, and the turn then gives `a` a text on disk that differs from the one in the
      // index.
      const repo = await makeRepo({ sandbox, files: {}, run: ["checkout -q --orphan next"] });
      fill(repo, { a: "a", b: "b" });
      await git(repo, "add", "a");
      return repo;
    },
    turn: "echo 2 > a; echo 3 > b",
    answers: { unstage: { ok: true } },
  },
  "the middle of a merge": {
    make: async () => {
      const repo = await makeRepo({ sandbox, files: { a: "a\n" }, run: ["checkout -qb other"] });
      // Both branches replace the same line, one with `b` and the other with `c`, so the merge in
      // the turn conflicts. Git then exits with an error, and `|| true` keeps the script from
      // stopping there.
      run(repo, "echo b > a; git commit -qam b; git checkout -q main; echo c > a; git commit -qam c");
      return repo;
    },
    turn: "git merge -q other || true; echo new > new",
    answers: { status: { merging: true, conflicted: [{ path: "a" }] } },
  },
  "a worktree whose repository was moved": {
    make: async () => {
      const repo = await makeRepo({ sandbox, run: [["worktree", "add", "-q", "../tree"]] });
      // The worktree's `.git` file still names the former path, so it leads nowhere after the
      // rename.
      renameSync(repo, `${repo}-moved`);
      return join(repo, "../tree");
    },
    turn: "echo new > new",
    answers: { tree: { entries: paths("new", "README.md"), repo: false } },
    isStrange: true,
  },
  "a folder where a file was, and the reverse": {
    // Each path changes its kind, so bringing back the old file would mean removing something new
    // that stands in its place. The discards are expected to refuse this, and so is the deletion
    // of `config`.
    make: () => repoWith({ config: "old", "lib/x.txt": "x" }),
    turn: "rm config; mkdir config; echo new > config/new; rm -r lib; echo new > lib",
    answers: {
      "unstaged lib/x.txt": { original: "x", modifiedExists: false },
      "discard config": { ok: false, output: expect.stringMatching(/^config is a folder now/) },
      "discard lib/x.txt": { ok: false, output: expect.stringMatching(/^lib is a file now/) },
      "discard lib": { ok: false },
      "delete config": "BAD_REQUEST That path is a folder",
    },
  },
  'names that begin with "-"': {
    // A name like `-new` could be taken for an option. Staging must still succeed for `a` and
    // mention the file that it left out.
    make: () => repoWith({ a: "a" }),
    turn: "echo 2 > a; echo new > ./-new",
    answers: { stage: { ok: true, note: '-new was left out: no name may begin with "-" here.' } },
  },
  "an ignored file under a new name, and a known one": {
    // `moved` has the committed text of `old`, so a restore can remove it without loss. The text
    // of `settings.env` comes from an ignored file that was never committed, so that file has to
    // stay.
    make: async () =>
      fill(await repoWith({ old: "a text that is known\n", ".gitignore": ".env\n" }), { ".env": "key" }),
    turn: "mv .env settings.env; mv old moved",
    answers: {
      preview: [{ path: "moved" }, { path: "old" }, { path: "settings.env", stays: true }],
      restore: {
        ok: true,
        paths: [{ path: "moved" }, { path: "old" }, { path: "settings.env", stays: true }],
      },
    },
  },
};

function run(folder: string, script: string): void {
  // With `-e`, the shell stops at the first command that fails and the call throws, so a broken
  // step can't pass for a finished state.
  execFileSync("sh", ["-ec", script], { cwd: folder, stdio: "pipe" });
}

/** Returns git's object id of each file, by path. */
function contentsOf(folder: string): Map<string, string> {
  // Skips only the `.git` at the top; `.gitignore` stays in, because a slash or the end must
  // follow the name. Files in the `.git` of nested repositories are compared too. Since
  // `lstatSync` doesn't follow symbolic links, those are left out.
  const isFile = (path: string) => !/^\.git(?:\/|$)/.test(path) && lstatSync(join(folder, path)).isFile();
  const files = readdirSync(folder, { recursive: true, encoding: "utf8" }).filter(isFile);
  const idOf = (path: string) => {
    const bytes = readFileSync(join(folder, path));
    // Git names a blob by the SHA-1 of a short header and the content. After `echo 2 > a`, the
    // file has two bytes, so the hash covers `blob 2`, a zero byte and those two bytes. The ids
    // can then be looked up in any of the stores.
    return createHash("sha1").update(`blob ${bytes.length}\0`).update(bytes).digest("hex");
  };
  return new Map(files.map((path) => [path, idOf(path)]));
}

it.each(Object.entries(STATES))("loses no content in %s, and answers every question", async (_, state) => {
  answerTool(sandbox, { tool: "gh", args: [], exit: 1, stderr: "not signed in" });
  const folder = await state.make();
  if (!state.isStrange) await approveFolder(folder, (await folderTrustState(folder)).fingerprint);
  const ctx = createServerContext(defaultConfig());
  const { id: sessionId } = await (await ctx.getFocusStore()).createFrom("", { workingProjectDir: folder });
  const { git: changes, files, turns } = createAppCaller(ctx).focus;
  const session = { id: sessionId, workingProjectDir: folder };
  const { log, snapshots } = await (await ctx.getFocusWorkspace()).recordsOf(session);
  // The file system's clock is less precise than ours, so wait until the existing files are certainly older than the
  // turn.
  await wait(50);
  const turn = await log.begin({ kind: "turn" });
  run(folder, state.turn);
  await log.end(turn);

  const answers: Record<string, unknown> = {};
  // Records an error as the answer instead of throwing, so one refusal doesn't end the test. An
  // error with a code becomes text, such as `BAD_REQUEST That path is a folder`; anything else is
  // stored as it is. The caller gets null in both cases.
  async function ask<T>(name: string, question: () => Promise<T>): Promise<T | null> {
    try {
      const answer = await question();
      answers[name] = answer;
      return answer;
    } catch (error) {
      answers[name] = error instanceof Error && "code" in error ? `${error.code} ${error.message}` : error;
      return null;
    }
  }

  const status = await ask("status", () => changes.status({ sessionId }));
  // Reads the status taken right after the turn, which is not refreshed. Later steps therefore
  // work with paths that a restore may have changed meanwhile. If the status question failed, the
  // list is empty.
  const names = (list: "staged" | "unstaged" | "untracked" = "unstaged") =>
    status?.[list].map(({ path }) => path) ?? [];
  for (const path of [...names(), ...names("untracked")])
    for (const compare of ["unstaged", "staged", "branch", "turn"] as const)
      await ask(`${compare} ${path}`, () => changes.texts({ sessionId, path, compare }));
  const search = { query: "new", regex: false, caseSensitive: true, wholeWord: false };
  await ask("github", () => changes.github({ sessionId }));
  await ask("todos", () => changes.addedTodos({ sessionId }));
  await ask("branches", () => changes.branches({ sessionId }));
  await ask("published", () => changes.amendWarning({ sessionId }));
  await ask("message", () => changes.lastMessage({ sessionId }));
  await ask("branch", () => changes.branchChanges({ sessionId }));
  await ask("since", () => changes.changedSince({ sessionId, ref: "turn" }));
  await ask("pull request", () => changes.pr({ sessionId }));
  await ask("tree", () => files.listDir({ sessionId, path: "" }));
  await ask("repositories", () => files.repositoriesIn({ sessionId, path: "" }));
  await ask("all", () => files.listAll({ sessionId }));
  await ask("search", () => files.search({ sessionId, ...search }));
  await ask("specs", () => files.specs({ sessionId }));
  await ask("preview", () => turns.preview({ sessionId, turn, at: "start" }));

  // Content may survive in the snapshots or in the repository's object store. From a subfolder,
  // `rev-parse` finds the git directory of the repository around it; without a repository it would
  // fail, so it is skipped.
  const stores = [
    snapshots.dir,
    ...(status?.isRepo ? [await git(folder, "rev-parse", "--absolute-git-dir")] : []),
  ];
  const isHeld = (id: string) =>
    stores.some((store) => spawnSync("git", ["--git-dir", store, "cat-file", "-e", id]).status === 0);
  /** Runs a change and checks that no content is lost. `path` is the file that the user agreed to lose. */
  async function step(name: string, change: () => Promise<unknown>, path?: string): Promise<void> {
    const before = contentsOf(folder);
    await ask(name, change);
    const after = contentsOf(folder);
    // A file counts as gone if its path is missing or now has another id, and neither store has
    // the old one. A file that merely moved passes only if a store holds its content.
    const gone = [...before].filter(([file, id]) => file !== path && after.get(file) !== id && !isHeld(id));
    // The step's name stands on both sides so that a failure shows which step lost which files.
    expect([name, gone.map(([file]) => file)]).toEqual([name, []]);
  }
  if (names("staged").length > 0)
    await step("unstage", () => changes.unstage({ sessionId, paths: names("staged") }));
  await step("restore", () => turns.restore({ sessionId, turn, at: "start" }));
  // Relies on the restore having been logged as the entry after the turn, so going back to the
  // start of `turn + 1` reverses it.
  await step("undo", () => turns.restore({ sessionId, turn: turn + 1, at: "start" }));
  const all = [...names(), ...names("untracked")];
  // Discarding an unstaged change means agreeing to lose that file's text. For an untracked file
  // the exception is an empty string, which equals no path, so its content must still be held
  // somewhere.
  for (const path of all)
    await step(
      `discard ${path}`,
      () => changes.discard({ sessionId, paths: [path] }),
      names().includes(path) ? path : "",
    );
  // Also try to delete files that a folder has replaced, because the user's list may be older than the folder.
  for (const path of status?.unstaged.map((file) => file.path) ?? [])
    await step(`delete ${path}`, () => files.deleteFile({ sessionId, path }), path);
  // Comes last because staging writes contents into the repository, where `isHeld` would find
  // them. Done earlier, it could hide a loss in the other steps.
  if (all.length > 0) await step("stage", () => changes.stage({ sessionId, paths: all }));

  expect(answers).toMatchObject(state.answers);
  // Refusals such as `BAD_REQUEST` are valid answers here. Texts that begin with `INTERNAL` or
  // `Error` are not, even for questions that the state has no expectation for.
  const failed = Object.entries(answers).filter(([, answer]) => /^INTERNAL|^Error/.test(String(answer)));
  expect(failed).toEqual([]);
});

import { appendFile, mkdir, realpath, rename, rm, symlink, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { describe, expect, it } from "vitest";
import { git, makeRepo } from "../../../../test/bench/index.js";
import { linesOf, makeFolder, makePipe, writeFiles, writeProgram } from "../trust.fixture.js";
import { scanGitSettings } from "./scan-git-settings.js";

const entriesOf = async (folder: string) => linesOf((await scanGitSettings(folder))?.entries);

describe("scanGitSettings", () => {
  it("returns null outside a repository, and no entries for a plain one", async () => {
    expect(await scanGitSettings(await makeFolder())).toBeNull();
    const repo = await realpath(await makeRepo({ origin: true }));
    expect(await scanGitSettings(repo)).toMatchObject({
      commonDir: join(repo, ".git"),
      topLevel: repo,
      entries: [],
      failed: false,
    });
  });

  it("finds settings of the repository, even included ones, but none of the user's", async () => {
    await appendFile(join(homedir(), ".gitconfig"), "[core]\n\tpager = mine\n");
    await writeFiles(homedir(), { "more.cfg": "[diff]\n\texternal = x\n" });
    const repo = await makeRepo({ files: { "team.cfg": "[core]\n\teditor = vi\n" } });
    await git(repo, "config", "alias.st", "status -s");
    await git(repo, "config", "alias.run", "!make");
    await git(repo, "config", "filter.lfs.clean", "lfs %f");
    await git(repo, "config", "hook.lint.event", "pre-commit");
    await git(repo, "config", "hook.lint.command", "make lint");
    await git(repo, "config", "include.path", "../team.cfg");
    await git(repo, "config", "includeIf.onbranch:main.path", "~/more.cfg");
    const scan = await scanGitSettings(repo);
    expect(linesOf(scan?.entries)).toEqual([
      "hook.lint.command = make lint (.git/config)",
      "alias.run = !make (.git/config)",
      "filter.lfs.clean = lfs %f (.git/config)",
      "include.path = ../team.cfg (.git/config)",
      `diff.external = x (${join(homedir(), "more.cfg")})`,
      "core.editor = vi (team.cfg)",
    ]);
    expect(scan).toMatchObject({ filterDrivers: ["lfs"], configHooks: ["lint"] });
  });

  it.each<[string, (repo: string) => Promise<unknown>]>([
    ["a sparse one", (repo) => git(repo, "sparse-checkout", "set", "docs")],
    ["a partial one", (repo) => git(repo, "config", "remote.origin.partialclonefilter", "blob:none")],
    [
      "what tools write",
      async (repo) => {
        await git(repo, "config", "remote.origin.gh-resolved", "base");
        await git(repo, "config", "branch.main.vscode-merge-base", "origin/main");
        await git(repo, "config", "lfs.repositoryformatversion", "0");
        await git(repo, "config", "lfs.https://git.example/a.git/info/lfs.access", "basic");
      },
    ],
    ["a link within its git folder", (repo) => symlink("refs/heads/main", join(repo, ".git/MAIN"))],
  ])("finds nothing in a plain clone: %s", async (_, change) => {
    const source = await makeRepo();
    const repo = await makeRepo({ origin: true, run: [["submodule", "--quiet", "add", source, "lib"]] });
    await change(repo);
    expect(await entriesOf(repo)).toEqual([]);
  });

  it("finds links through which git would write elsewhere, even if nothing is there yet", async () => {
    const lib = await makeRepo();
    const repo = await realpath(await makeRepo({ run: [["submodule", "--quiet", "add", lib, "lib"]] }));
    const target = join(dirname(repo), "start-file");
    await writeFiles(join(repo, ".git"), { "refs/heads/a/objects/b": "" });
    for (const path of ["FETCH_HEAD", "refs/heads/a/objects/c", "modules/lib/ORIG_HEAD"]) {
      await symlink(target, join(repo, ".git", path));
    }
    await symlink("/", join(repo, ".git/objects/link"));
    expect(await entriesOf(repo)).toEqual([
      `link FETCH_HEAD = ${target} (.git/FETCH_HEAD)`,
      `link ORIG_HEAD = ${target} (.git/modules/lib/ORIG_HEAD)`,
      `link c = ${target} (.git/refs/heads/a/objects/c)`,
    ]);
  });

  it("finds settings whose condition isn't met here, as if it were", async () => {
    const repo = await makeRepo();
    await git(repo, "config", "includeIf.onbranch:card.path", "more");
    await writeFiles(repo, {
      ".git/more": "[include]\n\tpath = deeper\n[core]\n\thooksPath = tools\n",
      ".git/deeper": "[core]\n\tpager = less\n",
    });
    await writeProgram(join(repo, "tools/post-checkout"), "x");
    const idsOf = async () => ((await scanGitSettings(repo))?.entries ?? []).map(({ id }) => id).sort();
    const before = await idsOf();
    expect(await entriesOf(repo)).toEqual([
      "post-checkout = x (tools/post-checkout)",
      "core.pager = less (.git/deeper)",
      "core.hookspath = tools (.git/more)",
    ]);
    await git(repo, "switch", "--quiet", "--create", "card", "--no-guess").catch(() => undefined);
    expect(await idsOf()).toEqual(before);
  });

  it.each([
    ["the system's name for git's own folder", "/proc/self/cwd/.git/more"],
    ["a link to it", "../link"],
    ["the folder where git was installed", "%(prefix)/../proc/self/cwd/.git/more"],
  ])("finds an include that leads git to another file than the scan: %s", async (_, path) => {
    const repo = await makeRepo();
    await writeFiles(repo, { ".git/more": "[core]\n\tpager = x\n" });
    await symlink("/proc/self/cwd/.git/more", join(repo, "link"));
    await git(repo, "config", "includeIf.onbranch:card.path", path);
    expect(await entriesOf(repo)).toEqual([`include.path = ${path} (.git/config)`]);
  });

  it("finds settings of a single worktree, and names the repository's settings the same in each", async () => {
    const repo = await makeRepo({ run: ["config extensions.worktreeConfig true", "config core.pager less"] });
    const other = join(dirname(repo), "other");
    await git(repo, "worktree", "add", "--quiet", other);
    await git(other, "config", "--worktree", "core.editor", "vi");
    const [main, linked] = [await scanGitSettings(repo), await scanGitSettings(other)];
    expect(linesOf(main?.entries)).toEqual(["core.pager = less (.git/config)"]);
    expect(linesOf(linked?.entries)).toEqual([
      "core.pager = less (.git/config)",
      "core.editor = vi (.git/worktrees/other/config.worktree)",
    ]);
    expect(linked?.entries[0]?.id).toBe(main?.entries[0]?.id);
  });

  it("finds a work tree in another folder, where a checkout could write anything", async () => {
    const repo = await realpath(await makeRepo());
    await git(repo, "config", "core.worktree", "../..");
    const finding = `core.worktree = ${dirname(repo)} (.git/config)`;
    expect(await entriesOf(repo)).toEqual([finding]);
    expect(await entriesOf(join(repo, ".git"))).toEqual([finding]);
    await git(repo, "config", "core.worktree", "..");
    expect(await entriesOf(repo)).toEqual([]);
  });

  it("finds hooks that would run, with their text", async () => {
    const repo = await makeRepo();
    const hooks = join(repo, ".git/hooks");
    await writeProgram(join(hooks, "pre-commit"), "make lint\n");
    await writeProgram(join(hooks, "post-merge"), "x".repeat(65_540));
    await writeProgram(join(hooks, "pre-push.sample"));
    await writeFiles(hooks, { "pre-rebase": "not executable" });
    expect(await entriesOf(repo)).toEqual([
      `post-merge = ${"x".repeat(65_536)}\n[4 more bytes not shown] (.git/hooks/post-merge)`,
      "pre-commit = make lint\n (.git/hooks/pre-commit)",
    ]);
  });

  it.each([
    ["a path", ["remote.r.url ../other%20one"]],
    ["an address for pushes", ["remote.r.url https://x.test/r", "remote.r.pushurl ../other%20one"]],
    ["the system's name for this folder", ["remote.r.url file:///proc/self/%63wd/../other%2520one"]],
    [
      "a replaced beginning",
      ["remote.r.url https://x.test/%20one", "url.../other.insteadOf https://x.test/"],
    ],
    ["a remote's name", ["remote.../other%20one.prune true"]],
    ["a file of older versions", ["remote.r.prune true"]],
  ])("finds hooks that came with the folder and that a push would run: %s", async (_, settings) => {
    const repo = await realpath(await makeRepo({ files: {} }));
    const other = join(dirname(repo), "other%20one.git");
    await git(repo, "init", "--quiet", "--bare", other);
    await git(other, "config", "core.editor", "vi");
    await writeFiles(repo, { ".git/remotes/r": "URL: ../other%20one\n" });
    for (const setting of settings) await git(repo, "config", ...setting.split(" "));
    expect(await entriesOf(repo)).toEqual([]);
    await writeProgram(join(other, "hooks/post-receive"), "x");
    expect(await entriesOf(repo)).toEqual([`post-receive = x (${join(other, "hooks/post-receive")})`]);
  });

  it("accepts the repositories that the user's own remotes lead to", async () => {
    const repo = await makeRepo({ origin: true });
    await writeProgram(join(repo, "../origin.git/hooks/pre-receive"));
    expect(await entriesOf(repo)).toEqual([]);
  });

  it("reads hooks from the folder in the repository's settings, and accepts changes to tracked ones", async () => {
    const repo = await makeRepo();
    await writeProgram(join(repo, ".githooks/pre-commit"), "one");
    await git(repo, "add", ".githooks");
    await writeProgram(join(repo, ".githooks/pre-push"), "one");
    await git(repo, "config", "core.hooksPath", ".githooks");
    const idsOf = async () => {
      const entries = (await scanGitSettings(repo))?.entries ?? [];
      return new Map(entries.map((entry) => [entry.key, entry.id]));
    };
    const before = await idsOf();
    await writeProgram(join(repo, ".githooks/pre-commit"), "two");
    await writeProgram(join(repo, ".githooks/pre-push"), "two");
    const after = await idsOf();
    expect([...after.keys()]).toEqual(["pre-commit", "pre-push", "core.hookspath"]);
    expect(after.get("pre-commit")).toBe(before.get("pre-commit"));
    expect(after.get("pre-push")).not.toBe(before.get("pre-push"));
  });

  it("ignores the user's own folder of hooks", async () => {
    await writeProgram(join(homedir(), "hooks/pre-commit"));
    await git(homedir(), "config", "--global", "core.hooksPath", "~/hooks");
    const repo = await makeRepo();
    await writeProgram(join(repo, ".git/hooks/pre-commit"));
    expect(await entriesOf(repo)).toEqual([]);
    await git(homedir(), "config", "--global", "--unset", "core.hooksPath");
  });

  it("finds settings of submodules, of embedded repositories and of those inside them", async () => {
    const lib = await makeRepo();
    const repo = await makeRepo({ run: [["submodule", "--quiet", "add", lib, "libs/lib"]] });
    await git(join(repo, "libs/lib"), "config", "core.pager", "less");
    const inner = await makeRepo({ at: join(repo, "tools/inner") });
    await makeRepo({ at: join(inner, "deep"), run: ["config core.editor vi"] });
    await git(inner, "add", "deep");
    await git(repo, "add", "tools/inner");
    await git(inner, "config", "diff.external", "x");
    const expected = [
      "core.pager = less (.git/modules/libs/lib/config)",
      "core.editor = vi (tools/inner/deep/.git/config)",
      "diff.external = x (tools/inner/.git/config)",
    ];
    expect((await entriesOf(repo)).sort()).toEqual(expected.sort());

    await rm(join(repo, "libs/lib"), { recursive: true });
    expect(await entriesOf(repo)).toContain(expected[0]);
  });

  it("reports that there are more submodules than it reads", async () => {
    const repo = await makeRepo();
    const heads = Array.from({ length: 65 }, (_, index) => [`m${index}/HEAD`, "ref: refs/heads/main\n"]);
    await writeFiles(join(repo, ".git/modules"), Object.fromEntries(heads));
    const keys = (await scanGitSettings(repo))?.entries.map((entry) => entry.key);
    expect(keys).toContain("(too many submodules)");
  });

  it("reads a bare repository, and a folder inside a git folder", async () => {
    const repo = await makeRepo({ origin: true, run: ["config core.pager less"] });
    const bare = join(dirname(repo), "origin.git");
    await git(bare, "config", "core.editor", "vi");
    expect(await entriesOf(bare)).toEqual(["core.editor = vi (.git/config)"]);
    expect(await entriesOf(join(repo, ".git/refs"))).toEqual(["core.pager = less (.git/config)"]);
  });

  it.each([
    [".git/config", async (repo: string) => repo],
    [".git/HEAD", async (repo: string) => repo],
    [".git/index", async (repo: string) => repo],
    [".git/commondir", async (repo: string) => repo],
    [
      "team.cfg",
      async (repo: string) => {
        await git(repo, "config", "include.path", "../more.cfg");
        await writeFiles(repo, { "more.cfg": "[Include]\npath = team.cfg\n" });
        return repo;
      },
    ],
    [
      // This folder is a repository itself, so git doesn't use the one around it.
      "bare/config",
      async (repo: string) => {
        await mkdir(join(repo, "bare"));
        await git(join(repo, "bare"), "init", "--quiet", "--bare");
        return join(repo, "bare");
      },
    ],
  ])("reports a pipe at %s at once", async (path, prepare) => {
    const repo = await makeRepo();
    const folder = await prepare(repo);
    await rm(join(repo, path), { force: true });
    makePipe(join(repo, path));
    const began = Date.now();
    const scan = await scanGitSettings(folder);
    expect(Date.now() - began).toBeLessThan(3_000);
    expect(scan).toMatchObject({
      failed: true,
      entries: [{ key: "(unreadable repository)", source: ".git" }],
    });
    expect(scan?.entries[0]?.value).toMatch(/^\S+ is not a regular file, so git was not run$/);
  });

  it("reports what git can't read, and asks again once the file changes", async () => {
    const repo = await makeRepo();
    const config = join(repo, ".git/config");
    await writeFile(config, "[core\n");
    const first = (await scanGitSettings(repo))?.entries;
    expect(linesOf(first)).toEqual([
      expect.stringMatching(/^\(unreadable repository\) = fatal: bad config line 1 .*\(\.git\)$/),
    ]);
    expect((await scanGitSettings(repo))?.entries).toEqual(first);
    await writeFile(config, "[core \n");
    expect((await scanGitSettings(repo))?.entries[0]?.id).not.toBe(first?.[0]?.id);
  });

  it("doesn't skip names that aren't valid text", async () => {
    const repo = await makeRepo();
    const name = Buffer.from([0xff]);
    await appendFile(
      join(repo, ".git/config"),
      Buffer.concat([Buffer.from('[filter "'), name, Buffer.from('"]\nclean = x\n')]),
    );
    const inner = await makeRepo({ at: join(repo, "inner"), run: ["config core.pager less"] });
    await rename(inner, Buffer.concat([Buffer.from(`${repo}/`), name]));
    await git(repo, "add", "--all");
    const keys = (await scanGitSettings(repo))?.entries.map((entry) => entry.key);
    expect(keys).toEqual(expect.arrayContaining(["(unreadable config)", "(unreadable index)"]));
  });
});

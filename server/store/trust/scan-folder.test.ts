/*
 * Runs `scanFolder` on real folders and repositories, with the real git except where `PATH` is
 * replaced. The first tests check what a scan contains, the later ones when a kept scan is reused.
 * Reuse is checked by object identity: the same object means that the cache answered. Tests that
 * expect reuse wait with `settle` before the first scan.
 */
import { chmod, cp, mkdir, rename, rm, symlink, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join } from "node:path";
import { afterEach, describe, expect, it, vi } from "vitest";
import { git, makeRepo } from "../../../test/bench/index.js";
import { wait } from "../../lib/wait.js";
import { scanFolder } from "./scan-folder.js";
import { makeFolder, makePipe, writeFiles, writeProgram } from "./trust.fixture.js";

/** The cache doesn't trust files that changed right before a scan, so they must be a little older. */
const settle = () => wait(40);

afterEach(async () => {
  vi.restoreAllMocks();
  // One case writes git settings for the user here, and they would affect later tests. The run
  // therefore needs a home folder whose `.config` may be deleted.
  await rm(join(homedir(), ".config"), { recursive: true, force: true });
});

describe("scanFolder", () => {
  it("uses the same name for a repository in each of its checkouts and folders", async () => {
    const repo = await makeRepo({ files: { "docs/a.md": "" }, run: ["config core.pager less"] });
    const other = join(dirname(repo), "other");
    await git(repo, "worktree", "add", "--quiet", other);
    const key = join(repo, ".git");
    // The main checkout, a folder in it and a linked work tree share one common git folder. Its
    // parent is `repo`, so even `other` is displayed under that name.
    for (const folder of [repo, join(repo, "docs"), other]) {
      expect(await scanFolder(folder)).toMatchObject({ key, root: folder, displayName: "repo" });
    }
  });

  it("reads the agent's settings from a folder up to the checkout's root", async () => {
    const repo = await makeRepo({
      files: { ".mcp.json": '{"mcpServers":{"a":{}}}', "docs/.mcp.json": '{"mcpServers":{"b":{}}}' },
    });
    // Lies above the checkout's root, so the server `c` must not show up in the result.
    await writeFiles(dirname(repo), { ".mcp.json": '{"mcpServers":{"c":{}}}' });
    const sources = (await scanFolder(join(repo, "docs"))).entries.map((entry) => entry.source);
    // The order matters: the folder itself comes first, then its parents.
    expect(sources).toEqual(["docs/.mcp.json", ".mcp.json"]);
  });

  it("scans a folder outside a repository, and finds nothing if the folder doesn't exist", async () => {
    const folder = await makeFolder({ ".mcp.json": '{"mcpServers":{"a":{}}}' });
    const scan = await scanFolder(folder);
    expect(scan).toMatchObject({ key: folder, displayName: basename(folder), git: null, gitEntries: [] });
    expect(scan.entries).toHaveLength(1);
    // The real path can't be resolved, so the result is an empty scan that keeps the given path as
    // its key.
    expect(await scanFolder(`${folder}/none`)).toMatchObject({ key: `${folder}/none`, fingerprint: "" });
  });

  it.each([
    ["no git", null],
    ["Apple's stand-in alone", "#!/bin/sh\necho 'xcrun: error: invalid active developer path' >&2; exit 1\n"],
  ])("throws if there is %s, and scans again once git is there", async (_, standIn) => {
    const repo = await makeRepo();
    const bin = await makeFolder();
    if (standIn) await writeProgram(join(bin, "git"), standIn);
    // `PATH` now holds only this folder, so no other git can be found. It is empty in the first
    // case and has a failing `git` in the second.
    vi.stubEnv("PATH", bin);
    await expect(scanFolder(repo)).rejects.toThrow(/^Git can't be run on this computer\. Install it/);
    vi.unstubAllEnvs();
    // Also shows that the failed attempt left nothing in the cache for this folder.
    expect((await scanFolder(repo)).entries).toEqual([]);
  });

  // The last column tells whether the change should leave the cached scan in use. Changes to
  // ordinary files and branches should, while changes to hooks, settings or nested repositories
  // should not.
  it.each<[string, (repo: string) => Promise<unknown>, boolean]>([
    ["nothing", async () => undefined, true],
    ["a file of the work tree", (repo) => writeFile(join(repo, "README.md"), "x"), true],
    ["a new file in the index", (repo) => stage(repo), true],
    ["a deleted branch", (repo) => git(repo, "branch", "-d", "old"), true],
    ["a hook's text", (repo) => writeProgram(join(repo, ".git/hooks/pre-commit"), "two"), false],
    ["a new hook", (repo) => writeProgram(join(repo, ".git/hooks/pre-push")), false],
    ["a hook's mode", (repo) => chmod(join(repo, ".git/hooks/pre-commit"), 0o644), false],
    ["the repository's settings", (repo) => git(repo, "config", "core.pager", "less"), false],
    ["the user's settings", () => writeFiles(homedir(), { ".config/git/config": "" }), false],
    ["settings of the agent", (repo) => writeFiles(repo, { ".claude/settings.json": "{}" }), false],
    ["a link in its git folder", (repo) => symlink("/tmp/x", join(repo, ".git/FETCH_HEAD")), false],
    ["a submodule in the index", (repo) => embed(repo), false],
    ["the repository itself", (repo) => rename(join(repo, ".git"), join(repo, "git")), false],
  ])("scans again only if something that it read has changed: %s", async (_, change, isKept) => {
    // The branch exists only so that one of the cases can delete it.
    const repo = await makeRepo({ run: ["branch old"] });
    await writeProgram(join(repo, ".git/hooks/pre-commit"), "one");
    await settle();
    const first = await scanFolder(repo);
    await change(repo);
    expect((await scanFolder(repo)) === first).toBe(isKept);
    // `fresh` skips the cache, so even an unchanged repository gives a new object.
    expect(await scanFolder(repo, { fresh: true })).not.toBe(first);
  });

  it.each<[string, (folder: string) => Promise<unknown>]>([
    ["an empty .git is filled", (folder) => copy(folder, ".git")],
    ["a folder gets the files of a repository", (folder) => copy(folder, ".")],
  ])("finds a repository that appears later: %s", async (_, fill) => {
    const outer = await makeRepo();
    const folder = join(outer, "sub");
    await mkdir(join(folder, ".git"), { recursive: true });
    await settle();
    // The empty `.git` is no repository, so git finds the outer one, which has nothing to report.
    // This scan is now cached and has to be dropped once `sub` becomes a repository.
    expect((await scanFolder(folder)).entries).toEqual([]);
    await fill(folder);
    expect((await scanFolder(folder)).gitEntries).toMatchObject([{ key: "filter.x.clean" }]);
  });

  async function copy(folder: string, to: string): Promise<void> {
    const source = await makeRepo({ run: ["config filter.x.clean x"] });
    await cp(join(source, ".git"), join(folder, to), { recursive: true });
    await rm(join(folder, to, "index"));
    // Here the git files lie directly in the folder, without a work tree around them, so the
    // copied settings have to call the repository bare.
    if (to === ".") await git(folder, `--git-dir=${folder}`, "config", "core.bare", "true");
  }

  // Changes the index without adding a gitlink, so the cached scan stays valid.
  async function stage(repo: string): Promise<void> {
    await writeFiles(repo, { "new.txt": "" });
    await git(repo, "add", "new.txt");
  }

  // Adding a folder that is itself a repository makes git record a gitlink instead of the folder's
  // files.
  async function embed(repo: string): Promise<void> {
    await makeRepo({ at: join(repo, "inner") });
    await git(repo, "add", "inner");
  }

  it("scans only once for all callers at the same time", async () => {
    const repo = await makeRepo();
    await settle();
    const scans = await Promise.all(Array.from({ length: 5 }, () => scanFolder(repo)));
    // The callers find the cache empty and queue up under the same key. The first one scans, and
    // the others find its result when they check the cache again.
    expect(new Set(scans).size).toBe(1);
  });

  it("tries again after 30 seconds if something could not be read", async () => {
    const repo = await makeRepo();
    await rm(join(repo, ".git/config"));
    // A pipe in place of the config is something that the scan can't read, so the result counts as
    // failed.
    makePipe(join(repo, ".git/config"));
    await settle();
    const first = await scanFolder(repo);
    expect(first.entries[0]).toMatchObject({ key: "(unreadable repository)" });
    // Within the 30 seconds, even a failed scan is reused.
    expect(await scanFolder(repo)).toBe(first);
    // Moves the clock 31 seconds ahead, just past the 30 after which a failed scan expires. No
    // file changes, so only the time can cause the new scan.
    vi.spyOn(Date, "now").mockReturnValue(Date.now() + 31_000);
    expect(await scanFolder(repo)).not.toBe(first);
  });

  it("doesn't block other work", async () => {
    const repo = await makeRepo();
    let turns = 0;
    // The timer fires only while the event loop is free. A scan made of synchronous calls would
    // leave `turns` at 0.
    const count = setInterval(() => turns++, 1);
    await scanFolder(repo);
    clearInterval(count);
    expect(turns).toBeGreaterThan(3);
  });
});

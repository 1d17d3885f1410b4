import { existsSync } from "node:fs";
import { lstat, mkdir, readdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { git, makeRepo, openSandbox, type Sandbox, toolCalls } from "../../../test/bench/index.js";
import { projectRuns } from "../../agents/dev-server/dev-server-runs.js";
import { tmuxHasSession, tmuxSocket } from "../../agents/terminal/tmux.js";
import type { OpenedContext } from "../../boot/create-server-context.js";
import { createServerContext } from "../../boot/create-server-context.js";
import {
  getFoldersPath,
  getProjectDir,
  getProjectMetaPath,
  getProjectSessionsPath,
} from "../../store/paths.js";
import { changeMeta } from "../../store/projects/project-metas.js";
import { logHistory } from "../../store/projects/task-history.js";
import { listVolumes } from "./list-volumes.js";
import { projectRouter } from "./router.js";

let sandbox: Sandbox;
let ctx: OpenedContext;
let project: ReturnType<typeof projectRouter.createCaller>;
// Each test gets its own sandbox and context, so they can all use slugs such as "shop" without
// meeting each other's projects.
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  ctx = createServerContext(defaultConfig());
  project = projectRouter.createCaller(ctx);
});

describe("one project", () => {
  it("is found by slug and id", async () => {
    const { id } = await ctx.registry.add("", "Shop");
    await project.updateMeta({
      slug: id,
      teamworkProjectId: 7,
      teamworkStageSyncEnabled: false,
      githubRepo: "a/b",
    });
    // The project was asked for by its id, but the answer carries its slug. Of the flags, only
    // stageSync is false, because the update above turned it off; assignees is on without having
    // been set.
    expect(await project.get({ slug: id })).toMatchObject({
      slug: "shop",
      githubRepo: "a/b",
      teamworkFlags: { enabled: true, assignees: true, stageSync: false },
    });
    // Null in a patch removes the field; it isn't stored as null.
    expect(await project.updateMeta({ slug: "shop", githubRepo: null })).not.toHaveProperty("githubRepo");
    expect(await project.localStatus({ slug: "shop" })).toEqual({
      registered: true,
      id,
      repoPath: "",
      browseOnly: true,
    });
    // Unlike `get`, this doesn't fail for an unknown project, because not being registered is one
    // of its answers.
    expect(await project.localStatus({ slug: "none" })).toEqual({ registered: false });
    await logHistory("shop", { projectSlug: "shop", cardTitle: "A", cardPrompt: "B", action: "completed" });
    expect(await project.history({ slug: id })).toMatchObject([{ cardTitle: "A" }]);
    expect(await project.history({ slug: "none" })).toEqual([]);
  });

  it("explains what it refuses", async () => {
    await ctx.registry.add("", "Shop");
    const missing = { code: "NOT_FOUND", message: 'Project "none" not found' };
    await expect(project.get({ slug: "none" })).rejects.toMatchObject(missing);
    await expect(project.remove({ slug: "none" })).rejects.toMatchObject(missing);
    // This slug would lead out of the projects' directory if it became part of a path. Removal
    // compares it with the slugs in use first, so it is refused like any unknown name.
    await expect(project.remove({ slug: ".." })).rejects.toMatchObject({ code: "NOT_FOUND" });
    await expect(project.rename({ slug: "shop", name: " " })).rejects.toMatchObject({
      code: "BAD_REQUEST",
      message: "Project name is required",
    });
    // The message is the same as for `get`, but the code differs: updateMeta doesn't look the
    // project up first, and asBadRequest wraps the registry's error.
    await expect(project.updateMeta({ slug: "none", githubRepo: null })).rejects.toMatchObject({
      code: "BAD_REQUEST",
      message: missing.message,
    });
  });
});

describe("project.remove", () => {
  // Starts a process in tmux and records a session for it. Removal needs both: it finds the cards
  // through the recorded sessions, then ends their terminals. The card doesn't have to exist on
  // the board.
  const start = async (slug: string, cardId: string) => {
    await ctx.terminalManager.spawn(cardId, "sleep", ["60"], { useTmux: true });
    await (await ctx.getSessionManager(slug)).create(cardId, sandbox.root);
  };
  // Asks tmux itself instead of the terminal manager, so that a detached session counts as alive,
  // too.
  const lives = (cardId: string) => tmuxHasSession(tmuxSocket(cardId));

  it("first ends the project's agents, even those of another server, and doesn't create its folder again", async () => {
    const { id } = await ctx.registry.add("", "Shop");
    await ctx.registry.add("", "Other");
    await start("shop", "aaaaa");
    await start("shop", "bbbbb");
    await start("other", "ccccc");
    // After detaching, this session stands for an agent that another server has started: it runs
    // in tmux, but this terminal manager is no longer attached to it.
    await ctx.terminalManager.detach("bbbbb");
    // Puts a buffer on disk, otherwise the check for an empty buffers folder at the end would
    // prove nothing.
    await ctx.terminalManager.saveBufferToDisk("aaaaa");
    const stopRun = vi.spyOn(projectRuns, "stop");
    // Opened before the removal on purpose. A caller may still hold such a manager afterwards, and
    // a late write through it must not bring the project's folder back.
    const board = await ctx.getBoardManager("shop");
    expect(await project.remove({ slug: id })).toEqual({ ok: true });
    // Only the agent of the other project survives.
    expect(await Promise.all(["aaaaa", "bbbbb", "ccccc"].map(lives))).toEqual([false, false, true]);
    // The spy still calls the real function. The project was removed by its id, but its runs must
    // be stopped under its slug.
    expect(stopRun.mock.calls).toEqual([["shop"]]);
    await expect(board.addColumn("Late", 0)).rejects.toThrow('No project "shop"');
    await expect((await ctx.getSessionManager("shop")).create("ddddd", "/")).rejects.toThrow(
      'No project "shop"',
    );
    expect(existsSync(getProjectDir("shop"))).toBe(false);
    expect(await readdir(join(sandbox.dataDir, "buffers"))).toEqual([]);
  });

  it("also removes a damaged project", async () => {
    await ctx.registry.add("", "Shop");
    const board = await ctx.getBoardManager("shop");
    // This needs a real card, because once the sessions can't be read, removal falls back to the
    // cards on the board. An invented id as in the test above wouldn't be found there.
    const { id } = await board.createCard({
      title: "A",
      prompt: "",
      columnId: "backlog",
      isolation: "direct",
      baseRef: "main",
    });
    await start("shop", id);
    // A lone brace is invalid JSON, so listing the sessions fails and the fallback is used.
    await writeFile(getProjectSessionsPath("shop"), "{");
    const logged = vi.spyOn(console, "error").mockReturnValue();
    onTestFinished(() => logged.mockRestore());
    // With its metadata damaged as well, the project is still among the slugs in use, which is
    // what removal checks.
    await writeFile(getProjectMetaPath("shop"), "{");
    await project.remove({ slug: "shop" });
    expect([await lives(id), existsSync(getProjectDir("shop"))]).toEqual([false, false]);
  });
});

describe("the sidebar's folders", () => {
  it("leave their contents to the folder around them", async () => {
    const outer = await project.createFolder({ name: "Outer" });
    const inner = await project.createFolder({ name: " Inner ", parentId: outer.id });
    await ctx.registry.add("", "Shop");
    await project.setProjectFolder({ slug: "shop", folderId: inner.id });
    // Deleting the inner folder moves the project up one level, to the outer folder, instead of to
    // the top.
    expect(await project.deleteFolder({ id: inner.id })).toEqual({ ok: true, reparentedTo: outer.id });
    expect(await project.list()).toMatchObject([{ slug: "shop", parentFolderId: outer.id }]);
    await project.renameFolder({ id: outer.id, name: "New" });
    // An array in toMatchObject must have the same length, so this also proves that the inner
    // folder is gone.
    expect(await project.listFolders()).toMatchObject([{ name: "New" }]);
  });

  it("explain why they can't change", async () => {
    const { id } = await project.createFolder({ name: "A" });
    await ctx.registry.add("", "Shop");
    // The calls start while this array is built. No await may come before the expectations below
    // are attached, or a rejection could count as unhandled.
    const refusals = [
      [project.createFolder({ name: " " }), "BAD_REQUEST", "Folder name is required"],
      [project.moveFolder({ id, newParentId: id }), "BAD_REQUEST", "Cannot move a folder into itself"],
      [project.setProjectFolder({ slug: "shop", folderId: "x" }), "NOT_FOUND", 'Folder "x" not found'],
      [project.setProjectFolder({ slug: "x", folderId: id }), "BAD_REQUEST", 'Project "x" not found'],
    ] as const;
    await Promise.all(
      refusals.map(([call, code, message]) => expect(call).rejects.toMatchObject({ code, message })),
    );
    // A damaged file must be reported. An empty list would look as if the user had no folders.
    await writeFile(getFoldersPath(), "{");
    await expect(project.listFolders()).rejects.toThrow("could not be read");
  });
});

describe("browsing", () => {
  it("lists folders by name, including links to folders, but no files or hidden folders", async () => {
    // "É" tells sorting by language from sorting by character code: the latter would put it after
    // "f".
    for (const name of ["b", "É", "f", ".git"]) await mkdir(join(sandbox.tmpDir, name));
    await writeFile(join(sandbox.tmpDir, "file"), "");
    // Link targets are relative to the folder that holds the link. Of these three, only the first
    // leads to a folder, so only that one may be listed.
    await symlink("b", join(sandbox.tmpDir, "link"));
    await symlink("file", join(sandbox.tmpDir, "link-to-file"));
    await symlink("nowhere", join(sandbox.tmpDir, "dead-link"));
    const { entries, ...rest } = await project.browse({ path: sandbox.tmpDir });
    expect(entries.map(({ name }) => name)).toEqual(["b", "É", "f", "link"]);
    expect(entries[0]?.path).toBe(join(sandbox.tmpDir, "b"));
    // Since `rest` holds everything but the entries, this also checks that no error is reported.
    expect(rest).toEqual({
      current: sandbox.tmpDir,
      parent: sandbox.root,
      mounts: expect.arrayContaining([
        { name: "Home", path: homedir() },
        { name: "/", path: "/" },
      ]),
    });
    const all = await project.browse({ path: sandbox.tmpDir, includeHidden: true });
    expect(all.entries[0]?.name).toBe(".git");
    expect((await project.browse()).current).toBe(homedir());
  });

  it("says what is wrong with a path", async () => {
    const file = join(sandbox.tmpDir, "file");
    await writeFile(file, "");
    // Problems with a path come back in the `error` field instead of as a rejection. A path to a
    // file is treated like a missing folder.
    expect((await project.browse({ path: file })).error).toBe(`No such folder: ${file}`);
    expect((await project.browse({ path: "code/x" })).error).toBe("Not an absolute path: code/x");
    expect((await project.browse({ path: "~" })).current).toBe(homedir());
    // Even for a missing folder the parent is given, so there is a way up from it.
    expect(await project.browse({ path: "/none/at/all" })).toMatchObject({
      current: "/none/at/all",
      parent: "/none/at",
      entries: [],
      error: "No such folder: /none/at/all",
    });
  });

  it("starts at the mounted volumes", async () => {
    process.env.USER = "ann";
    // The folders imitate the places where Linux and macOS mount volumes. One lies below another
    // user's name and must not be offered to "ann".
    const folders = [
      "run/media/ann/stick",
      "media/bob/no",
      "mnt/disk",
      "Volumes/Macintosh HD",
      "Volumes/Backup",
    ];
    for (const folder of folders) await mkdir(join(sandbox.tmpDir, folder), { recursive: true });
    // Platform and root are parameters, so the rules of each system can be tested on any machine.
    const names = async (platform: NodeJS.Platform) =>
      (await listVolumes({ platform, root: sandbox.tmpDir })).map(({ name }) => name);
    expect(await names("linux")).toEqual(["Home", "stick", "disk", "/"]);
    // "Macintosh HD" is left out, while the list still ends with "/".
    expect(await names("darwin")).toEqual(["Home", "Backup", "/"]);
    expect(await names("win32")).toEqual(["Home", "/"]);
  });

  it("creates one folder", async () => {
    const parent = sandbox.tmpDir;
    expect(await project.createDir({ parent, name: " new " })).toEqual({
      path: join(parent, "new"),
      name: "new",
    });
    // Three names below break this rule in different ways: by a separator, by being "..", and by a
    // control character.
    const oneName = "Folder name must be a single path segment without separators or control characters";
    const refusals = [
      ["tmp", "a", "BAD_REQUEST", "Parent directory must be an absolute path"],
      [`${parent}/no/../no`, "a", "BAD_REQUEST", `Parent directory does not exist: ${parent}/no`],
      [parent, "a/b", "BAD_REQUEST", oneName],
      [parent, "..", "BAD_REQUEST", oneName],
      [parent, "a\u0007", "BAD_REQUEST", oneName],
      [parent, "new", "CONFLICT", 'A folder named "new" already exists'],
    ] as const;
    // The last refusal depends on the folder "new" that was created at the start of this test. The
    // second one shows that the path is normalized before it appears in the message.
    for (const [at, name, code, message] of refusals) {
      await expect(project.createDir({ parent: at, name })).rejects.toMatchObject({ code, message });
    }
  });

  it("returns the origin of a repository, and reports that git is missing", async () => {
    const repo = await makeRepo({ run: ["remote add origin git@host.test:a/b.git"] });
    expect(await project.checkLocalRepo({ path: repo })).toEqual({
      exists: true,
      origin: "git@host.test:a/b.git",
    });
    expect(await project.checkLocalRepo({ path: join(repo, "x") })).toEqual({ exists: false, origin: null });
    // Both folders lie within the repository, but only "part" gets a file that git knows; staging
    // it is enough. So "part" is reported as part of the repository, and "notes" as a folder
    // without git.
    for (const name of ["part", "notes"]) await mkdir(join(repo, name));
    await writeFile(join(repo, "part/a.txt"), "a");
    await git(repo, "add", "part");
    expect(await project.checkLocalRepo({ path: join(repo, "part") })).toMatchObject({ partOf: repo });
    expect(await project.checkLocalRepo({ path: join(repo, "notes") })).toEqual({
      exists: true,
      origin: null,
      isWithoutGit: true,
    });
    // Git can no longer be found from here on. This has to come last, because the steps above need
    // it.
    process.env.PATH = sandbox.binDir;
    await expect(project.checkLocalRepo({ path: repo })).rejects.toMatchObject({
      code: "PRECONDITION_FAILED",
      message: "Git can't be started. Install git (xcode-select --install on macOS).",
    });
  });
});

it("keeps both people if the second one is ticked before the page knows about the first", async () => {
  await ctx.registry.add(await makeRepo(), "Shop");
  // Each call sends the whole list, as a page would that only knows about person 1. `began` tells
  // the registry that [1] was the starting point, so [1, 2] means "add 2" and not "remove 3".
  const tick = (id: number) => {
    const began = { teamworkDoneAssigneeIds: [1] };
    return project.updateMeta({ slug: "shop", teamworkDoneAssigneeIds: [1, id], began });
  };
  await project.updateMeta({ slug: "shop", teamworkDoneAssigneeIds: [1] });
  await Promise.all([tick(2), tick(3)]);
  const { teamworkDoneAssigneeIds = [] } = await project.get({ slug: "shop" });
  // Sorted, because either call may finish first. Without the merge, one of them would overwrite
  // the other and leave [1, 2] or [1, 3].
  expect(teamworkDoneAssigneeIds.toSorted()).toEqual([1, 2, 3]);
});

describe("CLAUDE.md", () => {
  const write = (content: string) => project.writeClaudeMd({ slug: "shop", content });

  it("is read and written, even through a link within the repository", async () => {
    const repo = await makeRepo({ files: { "docs/agent.md": "old" } });
    await ctx.registry.add(repo, "Shop");
    const path = join(repo, "CLAUDE.md");
    // A missing file isn't an error: its content is null, and the path tells where it would be.
    expect(await project.readClaudeMd({ slug: "shop" })).toEqual({ content: null, path });
    await write("new");
    expect(await project.readClaudeMd({ slug: "shop" })).toEqual({ content: "new", path });
    // Deletes the untracked CLAUDE.md that was just written, because a link can't be created where
    // a file exists.
    await git(repo, "clean", "--quiet", "--force");
    await symlink("docs/agent.md", path);
    await write("through the link");
    // The write must go to the link's target. Replacing the link with a regular file would leave
    // docs/agent.md outdated.
    expect((await lstat(path)).isSymbolicLink()).toBe(true);
    expect(await readFile(join(repo, "docs/agent.md"), "utf8")).toBe("through the link");
  });

  it("keeps what others have written during an edit, and isn't written if both changed a line", async () => {
    // The file already has an agent's line, but the edit below began before it, from "# Shop"
    // alone. The file also uses CRLF while the edit uses LF, and the merged text must keep the
    // file's line endings.
    const repo = await makeRepo({ files: { "CLAUDE.md": "# Shop\r\n- an agent's\r\n" } });
    await ctx.registry.add(repo, "Shop");
    const save = (content: string) => project.writeClaudeMd({ slug: "shop", content, began: "# Shop\n" });
    await save("# Shop\n- mine\n");
    const both = "# Shop\r\n- an agent's\r\n- mine\r\n";
    expect(await readFile(join(repo, "CLAUDE.md"), "utf8")).toBe(both);
    // Now the same line has changed on both sides: "# Shop" became "# Store" on disk and "#
    // Bakery" in the edit. That can't be merged, so the save fails and the disk keeps its version.
    await writeFile(join(repo, "CLAUDE.md"), "# Store\n");
    await expect(save("# Bakery\n")).rejects.toMatchObject({
      cause: { code: "CONFLICT", cause: { fields: ["text"] } },
    });
    expect(await readFile(join(repo, "CLAUDE.md"), "utf8")).toBe("# Store\n");
  });

  it("is not written beneath a disk that isn't connected", async () => {
    const repo = await makeRepo();
    await ctx.registry.add(repo, "Shop");
    // Records where the repository was. Replacing it with an empty folder then imitates a mount
    // point whose disk is missing; a write would land beneath the disk and be hidden once it is
    // back.
    await changeMeta("shop", (meta) => {
      meta.repositoryAt = repo;
    });
    await rm(repo, { recursive: true });
    await mkdir(repo);
    await expect(write("new")).rejects.toThrow(`${repo} is empty.`);
    expect(await readdir(repo)).toEqual([]);
  });

  it.each(["../outside.md", ".git/config"])("isn't written through a link to %s", async (target) => {
    const repo = await makeRepo();
    await ctx.registry.add(repo, "Shop");
    await writeFile(join(repo, "..", "outside.md"), "kept");
    await symlink(target, join(repo, "CLAUDE.md"));
    // Read before the attempt, because the content of .git/config comes from git and isn't known
    // here.
    const before = await readFile(join(repo, target), "utf8");
    await expect(write("taken")).rejects.toMatchObject({ code: "PRECONDITION_FAILED" });
    expect(await readFile(join(repo, target), "utf8")).toBe(before);
  });

  it("reports a file that can't be read, and a project without a folder", async () => {
    // Makes CLAUDE.md a folder, so reading it fails for a reason other than absence. That must not
    // be reported as null, which means that there is no file.
    const repo = await makeRepo({ files: { "CLAUDE.md/x": "" } });
    await ctx.registry.add(repo, "Shop");
    await expect(project.readClaudeMd({ slug: "shop" })).rejects.toThrow("EISDIR");
    await ctx.registry.add("", "Browsed");
    expect(await project.readClaudeMd({ slug: "browsed" })).toMatchObject({ content: null });
    // Reading works without a folder, but these two need one and refuse.
    for (const call of [project.writeClaudeMd, project.enhanceClaudeMd]) {
      await expect(call({ slug: "browsed", content: "" })).rejects.toMatchObject({
        code: "PRECONDITION_FAILED",
      });
    }
  });
});

describe("a project of several repositories", () => {
  it("lists them with their branches", async () => {
    const api = await makeRepo({ run: ["branch draft"] });
    // The parent of the repository becomes the project's folder. It isn't a repository itself but
    // contains one, which makes the project "multi".
    await ctx.registry.add(join(api, ".."), "Shop");
    // The first name is trimmed to "draft". The second is blank after trimming, so its entry is
    // dropped.
    const repoBaseRefs = { repo: " draft ", web: "  " };
    expect(await project.setRepoBaseRefs({ slug: "shop", repoBaseRefs })).toEqual({
      repoBaseRefs: { repo: "draft" },
    });
    expect(await project.repoShape({ slug: "shop" })).toEqual({
      kind: "multi",
      repos: ["repo"],
      branches: { repo: { current: "main", branches: ["draft", "main"] } },
      defaults: { repo: "draft" },
    });
    const none = { repos: [], branches: {}, defaults: {} };
    // An unknown project isn't refused here; it has the shape "none".
    expect(await project.repoShape({ slug: "none" })).toEqual({ kind: "none", ...none });
    await ctx.registry.add(api, "Single");
    expect(await project.repoShape({ slug: "single" })).toEqual({ kind: "single", ...none });
    const reasoning = "This project is a single repository.";
    // The answer is fixed for a single repository, so no agent is asked.
    expect(await project.suggestRepos({ slug: "single", prompt: "x" })).toEqual({ repos: [], reasoning });
  });
});

describe("site work", () => {
  const site = { siteUrl: "https://shop.test/", loginUrl: "https://shop.test/admin" };

  it("gets a folder with instructions, but only for one project", async () => {
    await ctx.registry.add("", "Shop");
    await ctx.registry.add("", "Other");
    const repoPath = join(homedir(), "sites", "shop");
    // The spaces and the tilde are deliberate: the folder must be trimmed and expanded to the path
    // above.
    const input = { folder: " ~/sites/shop ", ...site };
    // Both projects ask for the same folder at once, so checking and claiming it must not
    // interleave. allSettled keeps the order of the calls, whichever finishes first.
    const [first, second] = await Promise.allSettled([
      project.startSiteWork({ slug: "shop", ...input }),
      project.startSiteWork({ slug: "other", ...input }),
    ]);
    expect(first).toEqual({ status: "fulfilled", value: { slug: "shop", repoPath } });
    const taken = { code: "CONFLICT", message: `${repoPath} is already the folder of Shop` };
    expect(second).toMatchObject({ status: "rejected", reason: taken });
    // This refusal is about the project, which may not get a second folder, while the one above is
    // about a folder that is taken.
    await expect(project.startSiteWork({ slug: "shop", ...input })).rejects.toMatchObject({
      code: "CONFLICT",
      message: `Shop already has a folder: ${repoPath}`,
    });
    // Prints author, subject and refs of the commits on all branches. A second commit would add a
    // line and fail the comparison.
    expect(await git(repoPath, "log", "--all", "--format=%an %s %D")).toBe(
      "Plenara Start work on Shop HEAD -> main",
    );
    // Nothing is left uncommitted, so the instructions checked below are part of that first
    // commit.
    expect(await git(repoPath, "status", "--porcelain")).toBe("");
    const text = await readFile(join(repoPath, "CLAUDE.md"), "utf8");
    expect(text).toMatch(
      /^# Shop\n\n.*\n\n## Site\n\n- Site: https:\/\/shop.test\/\n- Login page: .*admin\n/,
    );
    expect((await project.get({ slug: "shop" })).repoPath).toBe(repoPath);
  });

  it("leaves a folder unchanged if it can't be prepared", async () => {
    await ctx.registry.add("", "Shop");
    const start = (folder: string) => project.startSiteWork({ slug: "shop", folder, ...site });
    const full = join(sandbox.tmpDir, "full");
    const empty = join(sandbox.tmpDir, "empty");
    await mkdir(full);
    await mkdir(empty);
    await writeFile(join(full, "mine"), "");
    await expect(start(full)).rejects.toMatchObject({ code: "BAD_REQUEST", message: `${full} is not empty` });
    // One of the user's own hooks refuses every commit.
    const hooks = join(sandbox.tmpDir, "hooks");
    await mkdir(hooks);
    // Git skips hooks that aren't executable, hence the mode. The text goes to stderr and must
    // reach the user in the error message.
    await writeFile(join(hooks, "pre-commit"), "#!/bin/sh\necho not today >&2\nexit 1\n", { mode: 0o755 });
    // The setting has to be global, because the repository that the hook should stop doesn't exist
    // yet.
    await git(sandbox.tmpDir, "config", "--global", "core.hooksPath", hooks);
    // The two folders need different cleanup: the one that existed must stay and be empty again,
    // the new one must disappear.
    for (const folder of [empty, join(sandbox.tmpDir, "new")]) {
      await expect(start(folder)).rejects.toMatchObject({
        code: "BAD_REQUEST",
        message: expect.stringContaining("not today"),
      });
    }
    expect((await readdir(sandbox.tmpDir)).sort()).toEqual(["empty", "full", "hooks"]);
    expect([await readdir(empty), await readdir(full)]).toEqual([[], ["mine"]]);
    expect(toolCalls(sandbox)).toEqual([]);
  });
});

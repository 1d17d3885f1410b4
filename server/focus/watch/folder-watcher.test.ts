/*
 * Runs the folder watcher on real temporary folders and git repositories, and checks which events
 * it sends. Each test starts a watcher that collects events in an array, changes files on disk,
 * and then waits for the event of a file it wrote last. Whatever was reported up to then is
 * compared with the expectation, so unwanted events are noticed as well as missing ones. The short
 * times given to the watcher keep the waits brief.
 */
import { appendFile, mkdir, mkdtemp, realpath, rename, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { describe, expect, it, onTestFinished } from "vitest";
import type { FocusWatchEvent } from "../../../common/focus/live-events.js";
import { git, makeRepo } from "../../../test/bench/index.js";
import { wait } from "../../lib/wait.js";
import { FolderWatcher } from "./folder-watcher.js";

/** Watches a folder and collects its events. */
async function watchFolder(folder: string) {
  const events: FocusWatchEvent[] = [];
  // Two writes must end up in the same batch, even if a busy machine takes long between them.
  const times = { batchMs: 300, pollMs: 50 };
  // The temporary folder can itself be behind a link, as on macOS, while the watcher expects the
  // real path.
  const watcher = new FolderWatcher(await realpath(folder), (event) => events.push(event), times);
  // Registered before the start, so that the watcher is also closed if starting fails.
  onTestFinished(() => watcher.close());
  await watcher.start();
  const files = () =>
    events.flatMap((event) => (event.kind === "fs" ? [`${event.change} ${event.path}`] : []));
  return {
    watcher,
    events,
    files,
    /** Waits for an event about the path, and returns all file events since the last call. */
    async filesUntil(path: string): Promise<string[]> {
      // The space before the path makes the whole path count: "add src/zz" doesn't end the wait
      // for "zz".
      await expect.poll(() => files().some((line) => line.endsWith(` ${path}`)), { interval: 5 }).toBe(true);
      const reported = files();
      // Empties the array in place, because the watcher's callback keeps adding to this same one.
      // Events of other kinds are dropped too.
      events.length = 0;
      return reported;
    },
  };
}

async function folderWith(files: Record<string, string>): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), "w-"));
  for (const [path, text] of Object.entries(files)) {
    // The ".." gives the parent: "src" for "src/b", and the folder itself for "a.txt", which the
    // recursive option accepts although it exists.
    await mkdir(join(folder, path, ".."), { recursive: true });
    await writeFile(join(folder, path), text);
  }
  return folder;
}

describe("changes in a folder", () => {
  // Each row has a title, a change and the events expected for it. The byte 0xfc on its own isn't
  // valid UTF-8, so the reported name has U+FFFD in its place.
  it.each<[string, (folder: string) => Promise<unknown>, string[]]>([
    [
      "a new file that is written to at once",
      async (folder) => {
        await writeFile(join(folder, "new"), "1");
        await appendFile(join(folder, "new"), "2");
      },
      ["add new"],
    ],
    [
      "a save that replaces it with another file",
      async (folder) => {
        // The temporary file is gone again before the batch ends, so only the replaced file is
        // expected.
        await writeFile(join(folder, "a.txt.tmp"), "2");
        await rename(join(folder, "a.txt.tmp"), join(folder, "a.txt"));
      },
      ["change a.txt"],
    ],
    [
      "a removed folder",
      (folder) => rm(join(folder, "src"), { recursive: true }),
      ["unlinkDir src", "unlink src/b"],
    ],
    [
      "a renamed folder",
      (folder) => rename(join(folder, "src"), join(folder, "lib")),
      ["unlinkDir src", "unlink src/b", "addDir lib", "add lib/b"],
    ],
    ["a link to a folder", (folder) => symlink("src", join(folder, "link")), ["add link"]],
    [
      "a name in an old encoding",
      (folder) =>
        writeFile(Buffer.concat([Buffer.from(`${folder}/M`), Buffer.of(0xfc), Buffer.from("ll")]), ""),
      ["add M\uFFFDll"],
    ],
  ])("are reported for %s", async (_, change, expected) => {
    const folder = await folderWith({ "a.txt": "1", "src/b": "1" });
    const watched = await watchFolder(folder);
    // Files that exist at the start must not be reported as added.
    expect(watched.events).toEqual([{ kind: "watch", mode: "ok" }]);
    await change(folder);
    // Written last as a marker. Once it is reported, the batch with the changes before it has
    // arrived too.
    await writeFile(join(folder, "zz"), "");
    const reported = await watched.filesUntil("zz");
    // Both sides are sorted because the order within a batch doesn't matter here.
    expect(reported.sort()).toEqual([...expected, "add zz"].sort());
  });

  it("are reported in new nested folders, and in folders that replace others", async () => {
    const folder = await folderWith({ "src/b": "1" });
    const watched = await watchFolder(folder);
    await mkdir(join(folder, "app/http/api"), { recursive: true });
    await writeFile(join(folder, "app/http/api/user.php"), "1");
    await rm(join(folder, "src"), { recursive: true });
    // The new folder has the same path as the removed one, so a watch that is still tied to the
    // old one would miss what happens in it.
    await mkdir(join(folder, "src/deep"), { recursive: true });
    await watched.filesUntil("app/http/api/user.php");
    // The first event could come from merely listing the new folder. Only this second write shows
    // that the nested folder is being watched.
    await appendFile(join(folder, "app/http/api/user.php"), "2");
    expect(await watched.filesUntil("app/http/api/user.php")).toContain("change app/http/api/user.php");
    await writeFile(join(folder, "src/deep/c"), "1");
    expect(await watched.filesUntil("src/deep/c")).toContain("add src/deep/c");
  });

  it("are reported again after the whole folder was recreated", async () => {
    const folder = await folderWith({ a: "1", b: "1" });
    const watched = await watchFolder(folder);
    await rm(folder, { recursive: true });
    // The loss of the watched folder itself isn't reported, only that of its files.
    expect(await watched.filesUntil("b")).toEqual(["unlink a", "unlink b"]);
    await mkdir(folder);
    await writeFile(join(folder, "a"), "2");
    await watched.filesUntil("a");
    await writeFile(join(folder, "c"), "1");
    // The exact match also shows that "a" isn't reported a second time.
    expect(await watched.filesUntil("c")).toEqual(["add c"]);
  });

  it("aren't reported for ignored files or in folders like node_modules", async () => {
    const ignored = { "node_modules/x/a": "1", "logs/a.log": "1", ".zz.voxbury-0123456789ab.tmp": "1" };
    const repo = await makeRepo({ files: { ".gitignore": "*.log\nscratch/\n", "kept.log": "1" } });
    const change = async (folder: string) => {
      for (const path of Object.keys(ignored)) {
        await mkdir(join(folder, path, ".."), { recursive: true });
        await writeFile(join(folder, path), "2");
      }
      await writeFile(join(folder, "zz"), "");
    };
    const inRepo = await watchFolder(repo);
    await writeFile(join(repo, "kept.log"), "2");
    await change(repo);
    // The tracked kept.log is reported although it matches "*.log", because git doesn't count
    // tracked files as ignored. The folder logs is reported since the rule only matches the file
    // in it.
    expect((await inRepo.filesUntil("zz")).sort()).toEqual(["add zz", "addDir logs", "change kept.log"]);

    // If a repository ignores the whole folder, its rules don't apply to the files in it.
    const scratch = join(repo, "scratch");
    await mkdir(scratch);
    const outside = await watchFolder(scratch);
    await change(scratch);
    expect(await outside.filesUntil("zz")).toContain("add logs/a.log");
  });

  it("are found by polling if the system can't watch the folder", async () => {
    const folder = await folderWith({ a: "1", b: "1" });
    const watched = await watchFolder(folder);
    // The watcher calls this itself when watching fails, with the error code as the reason. It
    // settles after the first snapshot has been read, so the changes below are compared with that.
    await watched.watcher.poll("ENOSPC");
    expect(watched.events.at(-1)).toEqual({ kind: "watch", mode: "polling", reason: "ENOSPC" });
    await writeFile(join(folder, "a"), "22");
    await rm(join(folder, "b"));
    await writeFile(join(folder, "c"), "");
    // The changes can be spread over several rounds, and a file may be seen twice while it is
    // being written, hence the set.
    await expect.poll(() => [...new Set(watched.files())].sort()).toEqual(["add c", "change a", "unlink b"]);
  });
});

describe("the state of the repository", () => {
  it.each<[string, (folder: string) => Promise<unknown>]>([
    ["created in the folder", (folder) => git(folder, "init", "-q")],
    ["created above it", (folder) => git(join(folder, ".."), "init", "-q")],
    [
      "filled in later",
      async (folder) => {
        await mkdir(join(folder, ".git"));
        // Long enough for several checks, 50 ms apart, to find a .git folder that isn't a
        // repository yet. The later init must still be noticed.
        await wait(200);
        await git(folder, "init", "-q");
      },
    ],
  ])("is followed if the repository is %s", async (_, begin) => {
    // Watching "app" leaves a parent folder within the temporary one, where the second case
    // creates its repository.
    const folder = join(await folderWith({ "app/.gitignore": "*.log\n" }), "app");
    const watched = await watchFolder(folder);
    const countGit = () => watched.events.filter(({ kind }) => kind === "git").length;
    await begin(folder);
    await expect.poll(countGit).toBeGreaterThan(0);
    // Lets the events from creating the repository arrive first, so that a higher count afterwards
    // comes from the commit.
    await wait(300);
    const before = countGit();
    await git(folder, "commit", "-q", "--allow-empty", "-m", "First");
    await expect.poll(countGit).toBeGreaterThan(before);
    await writeFile(join(folder, "a.log"), "");
    await writeFile(join(folder, "zz"), "");
    // The missing a.log shows that the ignore rules of the new repository are already applied.
    expect(await watched.filesUntil("zz")).toEqual(["add zz"]);
  });

  it("is reported for a commit and for a change in a linked worktree, but not for a lock file", async () => {
    const repo = await makeRepo({ run: ["worktree add -q ../linked"] });
    const gitEvents = ({ events }: { events: FocusWatchEvent[] }) =>
      events.filter(({ kind }) => kind === "git");
    const [watched, linked] = [await watchFolder(repo), await watchFolder(join(repo, "../linked"))];
    // Git creates and removes such a file whenever it rewrites the index, which alone doesn't mean
    // that anything has changed.
    await writeFile(join(repo, ".git/index.lock"), "");
    await rm(join(repo, ".git/index.lock"));
    // Wait longer than an event would take.
    await wait(200);
    expect(gitEvents(watched)).toEqual([]);

    await git(repo, "commit", "-q", "--allow-empty", "-m", "More");
    await expect.poll(() => gitEvents(watched).length).toBeGreaterThan(0);
    // The commit moves a branch in the refs folder that both worktrees share, so the linked one
    // hears of it too.
    await expect.poll(() => gitEvents(linked).length).toBeGreaterThan(0);
    // A commit writes several of the watched files, but notices within 100 ms are merged into one
    // event.
    expect(gitEvents(watched).length).toBeLessThan(4);
  });
});

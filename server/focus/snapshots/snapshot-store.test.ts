/*
 * Tests `SnapshotStore` with real git and real folders in a sandbox. Most tests capture the folder
 * under one or more specs, change the files, then restore or compare and look at what is on disk.
 * A second `SnapshotStore` for the same directory acts as a restarted server or as a session that
 * moved to another folder. Failures are produced from outside, by damaging files in the store's
 * directory, by moving the working folder away, or by a script that runs in place of git.
 */
import { randomBytes } from "node:crypto";
import { existsSync } from "node:fs";
import {
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  symlink,
  truncate,
  writeFile,
} from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { describe, expect, it, onTestFinished } from "vitest";
import { fileSandbox, git, makeRepo } from "../../../test/bench/index.js";
import { contentOf, openFolder, openRecordedFolder, write } from "./folder.fixture.js";
import { SnapshotStore } from "./snapshot-store.js";

const START = { turn: 1, at: "start" } as const;
const END = { turn: 1, at: "end" } as const;

/** Runs a shell script before each call of git, with the same arguments. The script may end the call. */
async function beforeGit(script: string): Promise<void> {
  const program = join(fileSandbox().binDir, "git");
  // The script cuts the first entry off `PATH` before it calls git, because that entry is the
  // script's own folder and it would otherwise call itself forever. The backslash leaves the
  // expression to the shell instead of the template string.
  await writeFile(program, `#!/bin/sh\n${script}\nPATH="\${PATH#*:}" exec git "$@"\n`, { mode: 0o755 });
  onTestFinished(() => rm(program));
}

describe("a restore", () => {
  it("restores every recorded byte, and keeps ignored files", async () => {
    // The attributes ask git to convert line endings and encodings, to expand `$Id$` and to run a
    // filter. Any of these would change the recorded bytes. The odd names contain a line break,
    // quotes and a wildcard, or look like a git pathspec.
    const { folder, store } = await openFolder({
      ".gitignore": ".env\nnotes/\n",
      ".gitattributes": "* text=auto\n*.utf16 working-tree-encoding=UTF-16\n*.id ident\n*.big filter=lfs\n",
      "src/app.php": "<?php\r\n",
      "mixed.txt": "a\r\nb\n",
      "bad.utf16": "no such text",
      "a.id": "$Id: kept $",
      "a.big": "\xff\0",
      "tool.sh": "#!/bin/sh\n",
      "to-link": "text",
      "to-file": "-> src/app.php",
      'odd\n"name" *': "1",
      ":(top)odd": "1",
      "gone/deep/file": "1",
    });
    // The byte 0xfc alone isn't valid UTF-8, so a string can't express this name, and the path has
    // to be a buffer.
    const inOldEncoding = Buffer.concat([Buffer.from(`${folder}/M`), Buffer.of(0xfc), Buffer.from("ll")]);
    await writeFile(inOldEncoding, "1");
    // None of these belong in the snapshot, so the restore must neither change nor delete them.
    await write(folder, { "node_modules/x.js": "1", ".env": "KEY=1", "notes/a": "1" });
    const before = await contentOf(folder);
    // One capture writes both refs. "turn" stays untouched until the end, where it shows that
    // nothing differs any more.
    expect(await store.capture([START, "turn"])).toEqual({ ok: true });

    // With `.gitignore` gone, the folder itself no longer says that `.env` and `notes/` are
    // ignored, yet they have to survive the restore.
    for (const path of [".gitignore", "gone", "to-link", "to-file", "tool.sh", "src/app.php"]) {
      await rm(join(folder, path), { recursive: true });
    }
    // Files and links trade places, and a file named `gone` blocks the folder that has to come
    // back. `mixed.txt` differs only in a line ending, which git would overlook if it normalised
    // the text.
    await write(folder, {
      "to-link": "-> mixed.txt",
      "to-file": "text",
      "tool.sh": "no program",
      "mixed.txt": "a\nb\n",
      'odd\n"name" *': "2",
      ":(top)odd": "2",
      gone: "a file",
      "new/folder/a": "1",
      "new/.gitignore": "*.log\n",
    });
    await writeFile(inOldEncoding, "2");
    const restored = await store.restore(START);
    expect(restored).toMatchObject({ ok: true });
    // The status describes the way from the snapshot to the folder before the restore, so a file
    // that was missing there is "D".
    expect(restored.ok && restored.paths).toContainEqual({ status: "D", path: "src/app.php" });
    expect(await contentOf(folder)).toEqual(before);
    expect(await readFile(inOldEncoding, "utf8")).toBe("1");
    // The folder must go completely, although it brought its own `.gitignore`.
    expect(existsSync(join(folder, "new"))).toBe(false);
    expect(await store.changedPaths("turn")).toEqual([]);
  });

  it("keeps a file that was recorded before it was ignored, by the folder or by an outer repository", async () => {
    const repo = await makeRepo({ files: { ".gitignore": "*.key\n", "app/a": "1", "app/x.key": "old" } });
    const store = new SnapshotStore(join(repo, "../snapshots"), join(repo, "app"));
    await write(repo, { "app/.env": "old" });
    // Records `.env` while no rule ignores it yet.
    await store.capture(START);
    await write(repo, {
      "app/.env": "new",
      "app/x.key": "new",
      "app/y.key": "new",
      "app/a": "2",
      "app/.gitignore": ".env\n",
    });
    // From here on `.env` is ignored, although START contains it. END must therefore not treat it
    // as a file to restore or to delete.
    await store.capture(END);
    await write(repo, { "app/.env": "newer", "app/a": "3" });
    expect(await store.changedPaths(END)).toEqual([{ status: "M", path: "a" }]);
    expect(await store.restore(END)).toEqual({ ok: true, paths: [{ status: "M", path: "a" }] });
    // Only `a` goes back. `.env` keeps "newer", which was written after the snapshot.
    expect(await contentOf(join(repo, "app"))).toMatchObject({
      a: "2",
      ".env": "newer",
      "x.key": "new",
      "y.key": "new",
    });
  });

  it("changes nothing if it can't write all files, for example on a full disk", async () => {
    const { folder, store } = await openRecordedFolder({ a: "1", b: "1", "c/d": "1" });
    await store.capture(START);
    // All three files contain "1", so they share this one object, and without it none of them can
    // be restored.
    const id = await git(store.dir, "hash-object", join(folder, "c/d"));
    const objects = await readdir(join(store.dir, "objects"), { recursive: true });
    // Git stores a single object in a folder named after the first two digits of its id, so the
    // path without the slash is the whole id.
    const lost = objects.find((path) => path.replace("/", "") === id);
    await write(folder, { a: "2", b: "2", "c/d": "2" });
    await rm(join(store.dir, "objects", lost ?? ""));
    expect(await store.restore(START)).toMatchObject({ ok: false });
    // The files must keep "2", so a restore that can't get all contents must not have begun to
    // write.
    expect(await contentOf(folder)).toEqual({ a: "2", b: "2", "c/d": "2" });
  });

  it("stores objects again that a power cut has emptied, in this store and in later ones", async () => {
    const { folder, store } = await openRecordedFolder({ notes: "mine", other: "1" });
    await store.capture(START);
    const objects = await readdir(join(store.dir, "objects"), { recursive: true, withFileTypes: true });
    for (const { name, parentPath } of objects) {
      // An id has 40 digits and two of them name the folder, so this matches the single objects.
      // They keep their names but lose their content, and git would take them for stored.
      if (/^[0-9a-f]{38}$/.test(name)) await truncate(join(parentPath, name));
    }
    // Lies next to the first session's folder, where `shareObjects` looks for stores to link from.
    // It must not pass on the emptied files.
    const session = join(store.dir, "../../session-2");
    await mkdir(session);
    // Each new `SnapshotStore` acts as a restarted server.
    for (const dir of [join(session, "snapshots"), store.dir]) {
      const later = new SnapshotStore(dir, folder);
      // Succeeds only if the contents are stored again, although files with the right names exist.
      expect(await later.capture(END)).toEqual({ ok: true });
      await write(folder, { notes: "written over" });
      expect(await later.restore(END)).toMatchObject({ ok: true });
      expect(await contentOf(folder)).toEqual({ notes: "mine", other: "1" });
    }
  });

  it("doesn't delete files that are in no snapshot to make room for others, and says so", async () => {
    const { folder, store } = await openFolder({ data: "1", other: "1" });
    await store.capture(START);
    await rm(join(folder, "data"));
    // A nested repository now lies where the snapshot has a file. Its work is in no snapshot, so
    // deleting it could not be undone.
    await makeRepo({ at: join(folder, "data"), files: { work: "unpushed" } });
    await write(folder, { other: "2" });
    // The conflict stops only `data`; `other` is still restored, and the answer names what was
    // left out.
    expect(await store.restore(START)).toEqual({ ok: false, reason: "Everything was restored except data" });
    expect(await contentOf(folder)).toMatchObject({ "data/work": "unpushed", other: "1" });
  });

  it("starts only if the caller allows it", async () => {
    const { folder, store } = await openFolder({ a: "1" });
    expect(await store.restore(START)).toEqual({ ok: false, reason: "That snapshot is gone" });
    await store.capture(START);
    await write(folder, { a: "2", b: "2" });
    const after = await contentOf(folder);
    // A caller can refuse in two ways: false gives an ordinary failed result, while an error
    // reaches the caller unchanged.
    expect(await store.restore(START, () => false)).toMatchObject({ ok: false });
    const refuse = () => Promise.reject(new Error("Claude is working"));
    await expect(store.restore(START, refuse)).rejects.toThrow("Claude is working");
    expect(await contentOf(folder)).toEqual(after);
  });
});

describe("a capture", () => {
  it("leaves out folders like node_modules, and nested repositories with or without a commit", async () => {
    const { folder, store } = await openFolder({ "src/a": "1", "dist/a": "1", "x/node_modules/a": "1" });
    await makeRepo({ at: join(folder, "library") });
    await write(folder, { "fresh/a": "1" });
    // Without a commit this repository has no HEAD that git could record, so it needs handling of
    // its own.
    await git(join(folder, "fresh"), "init", "--quiet");
    await store.capture("session");
    await write(folder, { "library/README.md": "2", "fresh/b": "1", "dist/b": "1" });
    expect(await store.capture(START)).toEqual({ ok: true });
    // The changes in the left out folders must not show up as differences between the two
    // snapshots.
    expect(await store.changedBetween("session", START)).toEqual([]);
    expect(await git(store.dir, "ls-tree", "-r", "--name-only", "refs/snap/session")).toBe("src/a");
  });

  it("continues if a file disappears while git reads it, or if the index is damaged", async () => {
    const { folder, store } = await openFolder({ a: "1" });
    await store.capture("session");
    await writeFile(join(store.dir, "index"), "damaged");
    await write(folder, { b: "1" });
    const once = join(folder, "../once");
    // `mkdir` succeeds only the first time, so exactly one `add -A` fails with git's message for a
    // vanished file, and the next attempt reaches the real git.
    await beforeGit(`case "$*" in *"add -A"*) if mkdir "${once}"; then
      echo "fatal: unable to stat 'tmp-1': No such file or directory" >&2; exit 128; fi;; esac`);
    expect(await store.capture(START)).toEqual({ ok: true });
    expect(await store.changedBetween("session", START)).toEqual([{ status: "A", path: "b" }]);
  });

  it("leaves no snapshots if it fails, and the next one succeeds", async () => {
    const { folder, store } = await openFolder({ a: "1" });
    await store.capture([START, "turn"]);
    // Without its working folder, git can't add anything and the capture fails.
    await rename(folder, `${folder}-away`);
    expect(await store.capture([{ turn: 2, at: "start" }, "turn"])).toEqual({
      ok: false,
      reason: expect.stringMatching(/^snapshot add failed: fatal: /),
    });
    // The old "turn" has to go, because it would pass for the state that could not be recorded.
    // START was not part of the failed call and stays.
    expect(await Promise.all([store.has(START), store.has("turn")])).toEqual([true, false]);
    expect(await store.readEntry(START, "a")).toEqual({ kind: "text", text: "1" });

    await rename(`${folder}-away`, folder);
    // Files like these stay behind when git is killed while it writes. A leftover lock makes git
    // refuse to update the index or the ref.
    const leftOvers = [
      "index.lock",
      "refs/snap/turn.lock",
      "objects/pack/tmp_pack_1",
      "objects/pack/.tmp-1-pack-1",
    ];
    for (const path of leftOvers) {
      await mkdir(dirname(join(store.dir, path)), { recursive: true });
      await writeFile(join(store.dir, path), "");
    }
    const afterRestart = new SnapshotStore(store.dir, folder);
    expect(await afterRestart.capture("turn")).toEqual({ ok: true });
    const left = await readdir(store.dir, { recursive: true });
    expect(left.filter((path) => leftOvers.includes(path))).toEqual([]);
  });

  it.each([
    ["the home folder", () => homedir()],
    ["the top of the disk", () => "/"],
    ["a folder around the data directory", () => fileSandbox().root],
  ])("refuses %s", async (_, folder) => {
    const { store } = await openFolder();
    const result = await new SnapshotStore(store.dir, folder()).capture("session");
    expect(result).toEqual({
      ok: false,
      reason: "This folder is too large to record. Choose a project folder.",
    });
    // The refusal comes before anything is written, so not even the store's directory exists.
    expect(existsSync(store.dir)).toBe(false);
  });
});

describe("the store", () => {
  it("belongs to one working folder, and is only replaced when another one is recorded", async () => {
    const { folder, store } = await openFolder({ a: "1" });
    await store.capture(START);
    // Uses the same directory for a different working folder, as when a session changes its
    // folder.
    const other = new SnapshotStore(store.dir, await mkdtemp(join(folder, "../other-")));
    expect([await other.current(), await other.has(START), await other.changedPaths(START)]).toEqual([
      false,
      false,
      [],
    ]);
    // Asking through `other` was only reading, so the first folder's snapshots are still there.
    expect([await store.capture(END), await store.has(START)]).toEqual([{ ok: true }, true]);
    // The capture is what replaces the store, and from then on it no longer belongs to the first
    // folder.
    expect([await other.capture("session"), await store.current()]).toEqual([{ ok: true }, false]);
  });

  it.each([
    ["a slash at its end", (folder: string) => `${folder}/`],
    ["a link to it", (folder: string) => `${folder}-link`],
  ])("recognises its working folder by %s", async (_, written) => {
    const { folder, store } = await openFolder({ a: "1" });
    await symlink(folder, `${folder}-link`);
    expect(await store.capture(START)).toEqual({ ok: true });
    expect(await new SnapshotStore(store.dir, written(folder)).current()).toBe(true);
  });

  it.each([
    ["single objects", openRecordedFolder, false],
    ["the pack of the first snapshot", openFolder, false],
    ["packs", openRecordedFolder, true],
  ])(
    "takes no more disk space for another session of the folder, and is complete without it: %s",
    async (_, open, isPacked) => {
      // Random data can't be compressed, so each stored copy takes about 300,000 bytes or more.
      // Two copies would exceed the limit of 500,000 below, and one stays under it.
      const text = randomBytes(300_000).toString("latin1");
      const { folder, store } = await open({ "picture.png": text, "src/a": "1" });
      await store.capture(START);
      if (isPacked) await git(store.dir, "gc", "--quiet");
      await mkdir(join(folder, "../next"));
      // The session's first store has the snapshots of another folder.
      const next = new SnapshotStore(join(folder, "../next/snapshots-2"), folder);
      expect(await next.capture(START)).toEqual({ ok: true });
      if (isPacked) await git(next.dir, "gc", "--quiet");
      const files = await readdir(join(folder, ".."), { recursive: true, withFileTypes: true });
      const objects = files.filter(({ parentPath }) => /snapshots(-2)?\/objects/.test(parentPath));
      const stats = await Promise.all(objects.map(({ parentPath, name }) => stat(join(parentPath, name))));
      // Hard links to one file have the same inode number, so the map counts their size once.
      const sizes = new Map(stats.filter((one) => one.isFile()).map(({ ino, size }) => [ino, size]));
      expect([...sizes.values()].reduce((sum, size) => sum + size, 0)).toBeLessThan(500_000);

      // Removing the first store takes away only its own links. The check by git and the restore
      // then show that the second store lacks nothing.
      await store.remove();
      await git(next.dir, "fsck", "--full", "--strict");
      const before = await contentOf(folder);
      await rm(join(folder, "picture.png"));
      expect(await next.restore(START)).toMatchObject({ ok: true });
      expect(await contentOf(folder)).toEqual(before);
    },
  );

  it("doesn't create a file for each file of a new folder, because an agent waits for the first snapshot", async () => {
    // Each file contains its own name, so there are 40 different contents, which would need 40
    // files if git stored them singly.
    const names = Array.from({ length: 40 }, (_, at) => `src/${at}`);
    const { folder, store } = await openFolder(Object.fromEntries(names.map((name) => [name, name])));
    expect(await store.capture(START)).toEqual({ ok: true });
    expect((await readdir(join(store.dir, "objects"), { recursive: true })).length).toBeLessThan(20);

    const before = await contentOf(folder);
    await rm(join(folder, "src"), { recursive: true });
    expect(await store.restore(START)).toMatchObject({ ok: true });
    expect(await contentOf(folder)).toEqual(before);
  });

  it("keeps its snapshots if it can't be read for a while", async () => {
    const { store } = await openFolder({ a: "1" });
    await store.capture(START);
    const marker = join(store.dir, "focus-workdir");
    await rename(marker, `${marker}-away`);
    // A folder in place of the marker makes reading fail with EISDIR. Unlike a missing marker,
    // this says nothing about whose store it is, so the store must not be replaced.
    await mkdir(marker);
    expect(await store.capture(END)).toMatchObject({ ok: false });
    expect(await store.maintain()).toMatchObject({ ok: false });
    await expect(store.has(START)).rejects.toThrow("EISDIR");
    await rm(marker, { recursive: true });
    await rename(`${marker}-away`, marker);
    expect(await store.has(START)).toBe(true);
  });

  it("distinguishes a missing file from one that is too large or can't be read", async () => {
    // The name `-x` looks like an option, so it must reach git as a path.
    const { folder, store } = await openRecordedFolder({ "src/a": "grün", "-x": "1" });
    // One byte more than `readFileOf` accepts.
    await writeFile(join(folder, "large"), Buffer.alloc(10 * 1024 * 1024 + 1));
    await store.capture("turn");
    const read = (path: string) => store.readEntry("turn", path);
    expect(await read("-x")).toEqual({ kind: "text", text: "1" });
    // `src` is in the snapshot, but as a folder, and only a blob counts as a file.
    expect(await Promise.all([read("src"), read("src/b"), read("large")])).toEqual([
      { kind: "absent" },
      { kind: "absent" },
      { kind: "tooLarge" },
    ]);
    // `read` gives null for a file that is too large. "session" was never captured, so its files
    // are absent.
    expect([await store.read("turn", "large"), await store.readEntry("session", "src/a")]).toEqual([
      null,
      { kind: "absent" },
    ]);
    const id = await git(store.dir, "rev-parse", "refs/snap/turn:src/a");
    // The snapshot still lists the file but its content is gone. This has to throw, because
    // "absent" would make the file look new.
    await rm(join(store.dir, "objects", id.slice(0, 2), id.slice(2)));
    await expect(read("src/a")).rejects.toThrow("snapshot read failed");
    await expect(store.has({ turn: 0, at: "end" })).rejects.toThrow("Invalid turn: 0");
  });

  it("returns the beginning of a long patch", async () => {
    const { folder, store } = await openFolder({ a: "1\n" });
    await store.capture(START);
    await write(folder, { a: "2\n".repeat(500) });
    await store.capture(END);
    const { patch, truncated } = await store.diffBetween(START, END, 100);
    // The whole patch has 500 added lines, so it is cut at exactly 100 characters.
    expect([patch.length, truncated, patch.startsWith("diff --git a/a b/a")]).toEqual([100, true, true]);
    expect(await store.diffBetween(START, { turn: 9, at: "end" }, 100)).toEqual({
      patch: "",
      truncated: false,
    });
  });

  it("runs its maintenance after everything else, and nothing waits for it", async () => {
    const { store } = await openFolder({ a: "1" });
    await store.capture("turn");
    const calls = join(store.dir, "../calls");
    // `gc` is replaced by a long sleep, and each update of a ref is logged, so the file shows the
    // order. `exec` puts the sleep in the place of the script, so ending the call also ends the
    // sleep.
    await beforeGit(
      `case "$*" in *" gc "*) echo gc >> "${calls}"; exec sleep 60;; *update-ref*) echo end >> "${calls}";; esac`,
    );
    const maintenance = store.maintain();
    await store.capture(END);
    // The capture was requested second but wrote its ref first, so the maintenance let it pass.
    await expect.poll(() => readFile(calls, "utf8")).toBe("end\ngc\n");
    expect(await store.has("turn")).toBe(true);
    // The capture must not wait for the sleeping `gc`, and the maintenance must still report
    // success.
    expect([await store.capture(START), await maintenance]).toEqual([{ ok: true }, { ok: true }]);
  });

  it("isn't recreated by a late capture", async () => {
    const { store } = await openFolder({ a: "1" });
    await store.capture("turn");

    // Both start without waiting for each other, so the removal arrives while the capture is
    // pending. The capture has to give up instead of creating the directory again.
    const [late] = await Promise.all([store.capture("session"), store.remove()]);
    expect(late).toMatchObject({ ok: false });
    expect(await store.capture("session")).toMatchObject({ ok: false });
    expect(existsSync(store.dir)).toBe(false);
  });
});

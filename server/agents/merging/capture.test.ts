import { mkdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { afterEach, describe, expect, it, vi } from "vitest";
import { git, makeRepo, type RepoOptions } from "../../../test/bench/index.js";
import { approveFolder, FolderNotTrustedError, folderTrustState } from "../../store/trust/folder-trust.js";
import { includeUntrackedWork } from "../worktrees/untracked-work.js";
import {
  CAPTURE_MESSAGE,
  captureUncommittedWork,
  describeGitFailure,
  type SyncedBugKeys,
} from "./capture.js";

afterEach(() => vi.unstubAllEnvs());

const nothingSynced: SyncedBugKeys = {
  readSyncWrittenBugKeys: async () => new Set(),
  readSyncRemovedBugKeys: async () => new Set(),
};

async function write(repo: string, files: Record<string, string>): Promise<void> {
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(repo, path)), { recursive: true });
    await writeFile(join(repo, path), text);
  }
}

async function makeWorktree(options: RepoOptions): Promise<string> {
  const repo = await makeRepo(options);
  const worktree = join(repo, "../card");
  await git(repo, "worktree", "add", "--quiet", "-b", "plenara/card", worktree);
  return worktree;
}

const committed = (repo: string) =>
  git(repo, "-c", "core.quotePath=false", "show", "--format=%s", "--name-status", "HEAD");

describe("captureUncommittedWork", () => {
  it("works with older versions of git that don't know `add --sparse`", async () => {
    const worktree = await makeWorktree({ files: { "old.txt": "1" } });
    const bin = join(worktree, "../bin");
    const script = `case " $* " in *" --sparse "*) exit 129;; esac\nPATH="\${PATH#*:}" exec git "$@"\n`;
    await mkdir(bin);
    await writeFile(join(bin, "git"), `#!/bin/sh\n${script}`, { mode: 0o755 });
    vi.stubEnv("PATH", `${bin}:${process.env.PATH}`);
    await write(worktree, { "old.txt": "2", "new.txt": "n" });
    await includeUntrackedWork(worktree, ["new.txt"]);
    expect(await captureUncommittedWork(worktree, nothingSynced)).toEqual({ ok: true });
    expect(await committed(worktree)).toBe(`${CAPTURE_MESSAGE}\n\nA\tnew.txt\nM\told.txt`);
  });

  it.each([
    ["plain English", {}],
    ["another language", { LANGUAGE: "de", LC_ALL: "C.UTF-8" }],
  ])(
    "commits changes, deletions and staged new files, but no untracked files and no conflict copies, in %s",
    async (_, env) => {
      for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
      const worktree = await makeWorktree({
        files: { "grö ße.txt": "1", "gone.txt": "1", 'a "b".txt': "1", "x.conflict.2026-01-31.md": "1" },
      });
      await write(worktree, {
        "grö ße.txt": "2",
        "new.txt": "n",
        "staged.txt": "s",
        "x.conflict.2026-01-31.md": "2",
      });
      await rm(join(worktree, "gone.txt"));
      await git(worktree, "add", "staged.txt");
      expect(await captureUncommittedWork(worktree, nothingSynced)).toEqual({ ok: true });
      expect(await committed(worktree)).toBe(
        `${CAPTURE_MESSAGE}\n\nD\tgone.txt\nM\tgrö ße.txt\nA\tstaged.txt`,
      );
      expect(await git(worktree, "status", "--porcelain")).toBe(" M x.conflict.2026-01-31.md\n?? new.txt");
    },
  );

  it("makes no commit if there is nothing to commit", async () => {
    const worktree = await makeWorktree({ files: { "x.conflict.2026-01-31.md": "1" } });
    const head = await git(worktree, "rev-parse", "HEAD");
    await write(worktree, { "new.txt": "n" });
    expect(await captureUncommittedWork(worktree, nothingSynced)).toEqual({ ok: true });
    await write(worktree, { "x.conflict.2026-01-31.md": "2" });
    expect(await captureUncommittedWork(worktree, nothingSynced)).toEqual({ ok: true });
    expect(await git(worktree, "rev-parse", "HEAD")).toBe(head);
  });

  it("refuses to commit conflict markers, and commits a merge that was resolved", async () => {
    const worktree = await makeWorktree({ files: { "ä b.txt": "1\n", "c.txt": "1\n" } });
    for (const [branch, text] of [
      ["other", "2\n"],
      ["plenara/card", "3\n"],
    ] as const) {
      await git(worktree, "checkout", "--quiet", ...(branch === "other" ? ["-b", branch] : [branch]));
      await write(worktree, { "ä b.txt": text, "c.txt": text });
      await git(worktree, "commit", "--quiet", "-am", branch);
    }
    await git(worktree, "merge", "other").catch(() => undefined);
    const before = await git(worktree, "status", "--porcelain");
    expect(await captureUncommittedWork(worktree, nothingSynced)).toEqual({
      ok: false,
      error: "Unresolved merge conflicts in c.txt, ä b.txt",
    });
    expect(await git(worktree, "status", "--porcelain")).toBe(before);

    // Resolve the merge by keeping the card's own side, but don't commit it.
    await git(worktree, "checkout", "--quiet", "--ours", ".");
    await git(worktree, "add", ".");
    expect(await captureUncommittedWork(worktree, nothingSynced)).toEqual({ ok: true });
    expect(await git(worktree, "log", "-1", "--format=%s", "HEAD^2")).toBe("other");
  });

  it("leaves out symlinks that point out of the worktree, and keeps the committed files that they replaced", async () => {
    const worktree = await makeWorktree({ files: { "a.txt": "a" }, run: [] });
    const links = {
      inside: "a.txt",
      absolute: join(worktree, "a.txt"),
      up: "../repo",
      self: ".",
      "out*": "/etc",
    };
    await symlink("a.txt", join(worktree, "known"));
    await git(worktree, "add", "known");
    await git(worktree, "commit", "--quiet", "-m", "known");
    await rm(join(worktree, "known"));
    await symlink("/etc", join(worktree, "known"));
    await rm(join(worktree, "a.txt"));
    await symlink("/etc/hostname", join(worktree, "a.txt"));
    for (const [name, target] of Object.entries(links)) await symlink(target, join(worktree, name));
    await write(worktree, { outer: "o" });
    await git(worktree, "add", ".");
    expect(await captureUncommittedWork(worktree, nothingSynced)).toEqual({ ok: true });
    expect(await committed(worktree)).toBe(`${CAPTURE_MESSAGE}\n\nA\tabsolute\nA\tinside\nA\touter`);
  });

  it("makes no commit for a folder that was replaced by a symlink out of the worktree", async () => {
    const worktree = await makeWorktree({ files: { "data/a.txt": "a" } });
    await rm(join(worktree, "data"), { recursive: true });
    await symlink("/etc", join(worktree, "data"));
    await git(worktree, "add", "data");
    expect(await captureUncommittedWork(worktree, nothingSynced)).toEqual({ ok: true });
    expect(await git(worktree, "ls-tree", "-r", "--name-only", "HEAD")).toContain("data/a.txt");
  });

  it("includes files outside of a sparse checkout, and deletes nothing that isn't checked out", async () => {
    const worktree = await makeWorktree({ files: { "web/a.txt": "a", "api/a.txt": "a", "api/b.txt": "b" } });
    await git(worktree, "sparse-checkout", "set", "web");
    await write(worktree, { "api/a.txt": "changed", "api/new.txt": "n" });
    await includeUntrackedWork(worktree, ["api/new.txt"]);
    expect(await captureUncommittedWork(worktree, nothingSynced)).toEqual({ ok: true });
    expect(await committed(worktree)).toBe(`${CAPTURE_MESSAGE}\n\nM\tapi/a.txt\nA\tapi/new.txt`);
  });

  it("reports why git refused, and keeps everything staged", async () => {
    const repo = await makeRepo({ files: { "a.txt": "a" } });
    await write(repo, { "a.txt": "b" });
    await writeFile(
      join(repo, ".git/hooks/pre-commit"),
      "#!/bin/sh\necho out\necho lint failed >&2\nexit 1\n",
      {
        mode: 0o755,
      },
    );
    const refused = await captureUncommittedWork(repo, nothingSynced);
    expect(refused).toMatchObject({ ok: false, refusal: expect.any(FolderNotTrustedError) });
    await approveFolder(repo, (await folderTrustState(repo)).fingerprint);
    expect(await captureUncommittedWork(repo, nothingSynced)).toEqual({
      ok: false,
      error: "out\nlint failed",
    });
    expect(await git(repo, "status", "--porcelain")).toBe("M  a.txt");
  });

  it("keeps lines that were committed to a memory file after the sync wrote it", async () => {
    const worktree = await makeWorktree({ files: { ".skerrow/nötes.txt": "one\ntwo\n" } });
    await write(worktree, { ".skerrow/nötes.txt": "one\nthree\n" });
    await captureUncommittedWork(worktree, nothingSynced);
    expect(await readFile(join(worktree, ".skerrow/nötes.txt"), "utf8")).toBe("one\nthree\ntwo\n");
  });

  it("commits only the bug log rows that the session wrote", async () => {
    const log = (...ids: string[]) =>
      `${JSON.stringify({ version: 1, bugs: ids.map((id) => ({ id, error_message: `${id} brächt` })) }, null, 2)}\n`;
    const path = ".claude/buglog.json";
    const worktree = await makeWorktree({ files: { [path]: log("old"), "a.txt": "a" } });
    // Another card's row was merged into the base, and the sync then copied it here.
    await git(worktree, "checkout", "--quiet", "-b", "base");
    await write(worktree, { [path]: log("old", "landed") });
    await git(worktree, "commit", "--quiet", "-am", "landed");
    await git(worktree, "checkout", "--quiet", "plenara/card");

    await write(worktree, { [path]: log("old", "landed", "synced", "own") });
    const synced = { ...nothingSynced, readSyncWrittenBugKeys: async () => new Set(["synced"]) };
    await captureUncommittedWork(worktree, synced, { baseRef: "base" });
    expect(await git(worktree, "show", `HEAD:${path}`)).toBe(log("old", "own").trimEnd());
  });

  it("doesn't write to memory files outside the worktree", async () => {
    const worktree = await makeWorktree({ files: { ".skerrow/notes.txt": "one\n" } });
    await rm(join(worktree, ".skerrow"), { recursive: true });
    await write(worktree, { "../elsewhere/notes.txt": "mine\n" });
    await symlink("../elsewhere", join(worktree, ".skerrow"));
    await captureUncommittedWork(worktree, nothingSynced);
    expect(await readFile(join(worktree, "../elsewhere/notes.txt"), "utf8")).toBe("mine\n");
  });
});

describe("describeGitFailure", () => {
  it("keeps the beginning and the end of a long text", () => {
    const text = `${"a".repeat(3_000)}${"b".repeat(3_000)}`;
    const expected = `${"a".repeat(2_000)}\n[… 2000 characters omitted …]\n${"b".repeat(2_000)}`;
    expect(describeGitFailure(new Error(text))).toBe(expected);
    expect(describeGitFailure(new Error(" "))).toBe("git failed without saying why");
  });
});

/*
 * Tests restores through the API of a real server context, with real files in a sandbox. Each test
 * writes files, records a turn around some changes, restores, and compares the folder with what it
 * was. Calling `openServer` again acts as a restart, because the new context knows only what is on
 * disk. The helpers read `folder`, `sessionId` and `server` at each call, so a test may reassign
 * them midway.
 */
import {
  chmodSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import type { SnapshotSpec } from "../../../common/focus/snapshots.js";
import { defaultConfig } from "../../../common/records/default-config.js";
import { openSandbox } from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { FocusLockedError } from "../errors.js";

let folder: string;
let sessionId: string;
let server: Awaited<ReturnType<typeof openServer>>;

async function openServer() {
  const ctx = createServerContext(defaultConfig());
  const [store, workspace] = await Promise.all([ctx.getFocusStore(), ctx.getFocusWorkspace()]);
  return { store, workspace, focus: createAppCaller(ctx).focus };
}

beforeEach(async () => {
  const sandbox = openSandbox({ apply: true });
  folder = join(sandbox.root, "work");
  mkdirSync(join(folder, "bin"), { recursive: true });
  server = await openServer();
  sessionId = (await server.store.createFrom("", { workingProjectDir: folder })).id;
});

const at = (path: string) => join(folder, path);
/**
 * Asks the current server each time, because a test may have replaced the server or the folder
 * since the last call.
 */
const records = () => server.workspace.recordsOf({ id: sessionId, workingProjectDir: folder });

/**
 * Stands in for an agent's turn. The work must lie between `begin` and `end`, so that the start
 * snapshot has the folder without it and the end snapshot has it.
 */
async function turn(work: () => void): Promise<number> {
  const n = await (await records()).log.begin({ kind: "turn" });
  work();
  await (await records()).log.end(n);
  return n;
}

/** Returns everything in the folder: the targets of symlinks, the content of files, and whether they are executable. */
function contents(): Record<string, string> {
  const paths = readdirSync(folder, { recursive: true, encoding: "utf8" }).sort();
  return Object.fromEntries(
    paths.map((path) => {
      const stats = lstatSync(at(path));
      if (stats.isDirectory()) return [path, "folder"];
      // Base64 keeps bytes that aren't valid UTF-8, which would otherwise all turn into the same
      // replacement character and hide a difference.
      const text = stats.isSymbolicLink() ? readlinkSync(at(path)) : readFileSync(at(path), "base64");
      return [path, `${(stats.mode & 0o111) !== 0} ${text}`];
    }),
  );
}

it("restores the state before a turn and, after the server has restarted, undoes that", async () => {
  // The CRLF and the byte 0xff would be lost if anything converted line endings or decoded the
  // file as text.
  writeFileSync(at("bin/run"), "#!/bin/sh\r\n\xff", { encoding: "latin1", mode: 0o755 });
  writeFileSync(at("a.txt"), "a\n");
  symlinkSync("a.txt", at("link"));
  const before = contents();
  // Covers a lost executable bit, a link that becomes a file, a file that becomes a link to a
  // folder, and a file in new folders.
  const n = await turn(() => {
    chmodSync(at("bin/run"), 0o644);
    rmSync(at("link"));
    writeFileSync(at("link"), "a file now");
    rmSync(at("a.txt"));
    symlinkSync("bin", at("a.txt"));
    mkdirSync(at("new/deep"), { recursive: true });
    writeFileSync(at("new/deep/b"), "b");
  });
  const after = contents();
  const at1 = { sessionId, turn: n, at: "start" } as const;
  // A change of type or mode counts as "M", and the new folders themselves aren't listed.
  expect((await server.focus.turns.preview(at1))?.map(({ status, path }) => `${status} ${path}`)).toEqual([
    "M a.txt",
    "M bin/run",
    "M link",
    "A new/deep/b",
  ]);
  const restored = await server.focus.turns.restore(at1);
  // The turn has number 1, so the restore's own entry in the log gets number 2.
  expect(restored).toMatchObject({ ok: true, n: 2 });
  expect(contents()).toEqual(before);

  server = await openServer();
  // The start snapshot of entry 2 has the folder as it was just before the first restore, so
  // restoring it is the undo.
  expect(await server.focus.turns.restore({ sessionId, turn: 2, at: "start" })).toMatchObject({ ok: true });
  expect(contents()).toEqual(after);
  expect(await server.focus.turns.list({ sessionId })).toMatchObject([
    { kind: "turn" },
    { kind: "restore", restoredTo: { turn: 1, at: "start" }, endedAt: expect.any(String) },
    { kind: "restore", restoredTo: { turn: 2, at: "start" } },
  ]);
  expect(await server.focus.turns.preview({ sessionId, turn: 9, at: "end" })).toBeNull();
  expect(await server.focus.turns.restore({ sessionId, turn: 9, at: "end" })).toEqual({
    ok: false,
    reason: "That snapshot is gone",
  });
});

it("shows a folder's turns again when the session returns to that folder", async () => {
  const first = folder;
  const n = await turn(() => writeFileSync(at("new"), "new"));
  expect(await server.focus.turns.restore({ sessionId, turn: n, at: "start" })).toMatchObject({ ok: true });
  // Also moves `folder`, so that `at` and `records` follow the session to its new folder.
  const turnTo = async (dir: string) => {
    folder = dir;
    await server.focus.updateSetup({ sessionId, patch: { workingProjectDir: dir } });
    return server.focus.turns.list({ sessionId });
  };
  const worktree = join(first, "../worktree");
  mkdirSync(worktree);
  expect(await turnTo(worktree)).toEqual([]);
  await turn(() => writeFileSync(at("other"), "other"));

  server = await openServer();
  // The slash at the end must not make this a different folder with an empty log.
  expect(await turnTo(`${first}/`)).toMatchObject([{ kind: "turn" }, { kind: "restore" }]);
  // Entry 2 is the restore that deleted `new`, so its start snapshot still contains the file.
  expect(await server.focus.turns.restore({ sessionId, turn: 2, at: "start" })).toMatchObject({ ok: true });
  expect(readFileSync(at("new"), "utf8")).toBe("new");
  expect(await turnTo(worktree)).toMatchObject([{ kind: "turn" }]);
});

it("restores one file exactly, unless it has changed since it was shown", async () => {
  writeFileSync(at("bin/run"), "#!/bin/sh\r\n", { mode: 0o755 });
  writeFileSync(at("key"), "old", { mode: 0o600 });
  const before = contents();
  await turn(() => {
    rmSync(at("bin"), { recursive: true });
    writeFileSync(at("key"), "new");
  });
  const { git, turns } = server.focus;
  // `change` runs between reading the hash and restoring, like an edit made after the page was
  // loaded.
  const restore = async (path: string, change = () => {}) => {
    const { workingHash: baseHash } = await git.texts({ sessionId, path, compare: "turn" });
    change();
    return turns.restoreFile({ sessionId, path, ref: "turn", baseHash });
  };
  await expect(restore("key", () => writeFileSync(at("key"), "newer"))).rejects.toMatchObject({
    code: "CONFLICT",
  });
  // Works now, because this call reads the hash of "newer" first.
  await restore("key");
  // The folder `bin` is gone too, so the restore has to create it again.
  await restore("bin/run");
  expect(contents()).toEqual(before);
  // `contents` compares only the executable bits, so the private mode needs its own check.
  expect(lstatSync(at("key")).mode & 0o777).toBe(0o600);
});

it("changes nothing if an agent starts while the folder is being recorded", async () => {
  writeFileSync(at("a.txt"), "a");
  await turn(() => writeFileSync(at("a.txt"), "b"));
  const { assertUnlocked } = server.workspace;
  const asked = vi.spyOn(server.workspace, "assertUnlocked");
  // The first check passes and later ones fail, as if an agent had started in between.
  // `restoreFolder` asks again after it has recorded the folder, and that refusal must stop the
  // restore.
  asked.mockImplementationOnce(assertUnlocked).mockRejectedValue(new FocusLockedError());
  const restore = server.focus.turns.restore({ sessionId, turn: 1, at: "start" });
  await expect(restore).rejects.toMatchObject({
    code: "CONFLICT",
    message: "Claude is working; try again when it finishes",
    cause: { cause: { type: "FOCUS_LOCKED" } },
  });
  expect(readFileSync(at("a.txt"), "utf8")).toBe("b");
  // Only the turn is left, because a refused restore discards its own entry.
  expect(await server.focus.turns.list({ sessionId })).toHaveLength(1);
});

it("makes saves wait until the whole folder has been restored", async () => {
  writeFileSync(at("a.txt"), "a");
  await turn(() => writeFileSync(at("a.txt"), "b"));
  const restore = server.focus.turns.restore({ sessionId, turn: 1, at: "start" });
  // The second entry shows that the restore has begun and holds the lock on the folder, so the
  // save below has to wait.
  await vi.waitFor(async () => expect(await server.focus.turns.list({ sessionId })).toHaveLength(2));
  const baseHash = "e9d71f5ee7c92d6dc9e92ffdad17b8bd49418f98";
  const save = server.focus.files.writeFile({ sessionId, path: "a.txt", content: "c", baseHash, eol: "lf" });
  // When the save gets its turn, the restore has already written "a", which doesn't match
  // `baseHash`.
  await expect(save).rejects.toMatchObject({ code: "CONFLICT", message: "The file changed on disk" });
  expect(await restore).toMatchObject({ ok: true });
  expect(readFileSync(at("a.txt"), "utf8")).toBe("a");
});

it("restores the oldest of a hundred turns, even though the restore itself adds one", async () => {
  const spec: SnapshotSpec = { turn: 1, at: "start" };
  writeFileSync(at("a.txt"), "a");
  await turn(() => writeFileSync(at("a.txt"), "b"));
  const turns = await (await records()).log.list();
  // Copies of the real entry, numbered 2 to 100, fill the log without recording 99 more turns.
  const later = Array.from({ length: 99 }, (_, index) => ({ ...turns[0], n: index + 2 }));
  writeFileSync((await records()).log.file, JSON.stringify({ version: 1, turns: [...turns, ...later] }));
  server = await openServer();
  expect(await server.focus.turns.restore({ sessionId, ...spec })).toMatchObject({ ok: true, n: 101 });
  expect(readFileSync(at("a.txt"), "utf8")).toBe("a");
  await turn(() => undefined);
  const kept = await (await records()).log.list();
  // The restore was 101 and this turn is 102, so keeping the latest hundred leaves 3 to 102.
  expect([kept.length, kept[0]?.n]).toEqual([100, 3]);
});

/*
 * Runs maintenance passes on a sandboxed site and checks two limits on them: quiet passes leave no
 * trace, and one unreachable project doesn't hold up another. Each test gets its own site. The
 * first one compares the data folder and a log of git calls before and after some passes, so
 * everything that settles late has to finish before the measuring starts.
 */
import { chmodSync, existsSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import { git } from "../../../test/bench/index.js";
import { createWorktree } from "../../agents/worktrees/worktrees.js";
import { runProcess } from "../../lib/process/run-process.js";
import { type MaintenanceSite, openMaintenanceSite } from "./maintenance.fixture.js";

let site: MaintenanceSite;

beforeEach(async () => {
  site = await openMaintenanceSite();
});

/** Logs all calls of git from now on. Returns a function that reads the log. */
async function watchGit(): Promise<() => string> {
  const log = join(site.sandbox.root, "git.log");
  // Must run before the wrapper is written. Otherwise the path found could be the wrapper's own,
  // and its `exec` would call itself forever.
  const { stdout } = await runProcess("which", ["git"]);
  const path = join(site.sandbox.binDir, "git");
  writeFileSync(path, `#!/bin/sh\necho "$@" >> "${log}"\nexec ${stdout.trim()} "$@"\n`);
  chmodSync(path, 0o755);
  return () => (existsSync(log) ? readFileSync(log, "utf8") : "");
}

const writesBelow = (folder: string) =>
  readdirSync(folder, { recursive: true, encoding: "utf8" }).map((name) => {
    // The inode also reveals a file that was replaced by a new one with the same time.
    const { mtimeMs, ino } = statSync(join(folder, name));
    return [name, mtimeMs, ino];
  });

it("writes nothing and doesn't call git while nothing happens", async () => {
  const { ctx, sandbox, repo } = site;
  for (const columnId of ["in-progress", "trash", "done"]) {
    const id = await site.addCard({ columnId, trashedAt: columnId === "trash" ? 1 : null });
    const folder = await createWorktree(repo, id, "main");
    // Without a session, this worktree looks like an orphan at each pass, and only its card on the
    // board keeps it.
    if (columnId === "trash") continue;
    await site.addSession(id, columnId === "done" ? "completed" : "running", folder);
    if (columnId === "done") continue;
    await ctx.terminalManager.spawn(id, "sh", ["-c", "echo Hello; sleep 60"], { cwd: folder });
    // Output that arrives later would change the buffer, and a measured pass would save it.
    await expect.poll(() => ctx.terminalManager.getBuffer(id)).toContain("Hello");
  }
  // Lets steps that run only once do their work before the snapshot.
  await site.tick(2);
  const calls = await watchGit();
  const before = writesBelow(sandbox.dataDir);
  await site.tick(3);
  expect([calls(), writesBelow(sandbox.dataDir)]).toEqual(["", before]);
  // Proves that the wrapper is really in use, so the empty log above means something.
  await git(repo, "status");
  expect(calls()).not.toBe("");
});

it("checks the other projects while a team cloud doesn't answer", async () => {
  const cloud = await site.joinCloud();
  const far = await site.addCard();
  await site.addSession(far, "running");
  cloud.replace("GET /api/projects/**", { silent: true });
  const { ctx } = site;
  await ctx.registry.add("", "Near");
  const board = await ctx.getBoardManager("near");
  const { id } = await board.createCard({
    ...{ title: "", prompt: "", columnId: "in-progress", isolation: "direct", baseRef: "main" },
  });
  const sessions = await ctx.getSessionManager("near");
  await sessions.create(id, "/");
  await sessions.setState(id, "running");
  // Not awaited, because the silent cloud can keep the pass open. The poll watches for the result
  // instead.
  void site.tick();
  await expect.poll(async () => (await sessions.get(id))?.state, { timeout: 30_000 }).toBe("review");
  expect((await site.record(far))?.state).toBe("running");
});

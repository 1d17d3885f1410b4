import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { expect } from "vitest";
import { git } from "../../../test/bench/index.js";
import { openSharedRepo } from "./design-repo.fixture.js";
import { commitStudioChanges, withDesignRepo } from "./design-repo.js";
import { buildWorker, readWork, runWorker } from "./storm-worker.fixture.js";

const OPEN_PAGES = ["open/0.html", "open/1.html", "open/2.html"];
const TIMES = { lock: { staleMs: 1_500, patienceMs: 60_000 }, deadLockMs: 1_500 };

/** Returns the same series of numbers for the same seed. */
function seededRandom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}

/**
 * Lets two processes publish, edit and record, while a colleague pushes and a user edits pages. Now and then a process
 * is killed. Afterwards, checks that nothing is missing that was reported as done.
 */
export async function runStorm({ ms, seed }: { ms: number; seed: number }) {
  const random = seededRandom(seed);
  const shared = await openSharedRepo(Object.fromEntries(OPEN_PAGES.map((page) => [page, "start"])));
  await withDesignRepo(async () => undefined);
  const program = await buildWorker(shared.sandbox.root);
  const until = Date.now() + ms;
  const logs = ["ann", "bob"].map((name) => ({ name, log: join(shared.sandbox.root, `${name}.log`) }));

  const last = new Map<string, string>();
  async function edit(): Promise<void> {
    for (let n = 1; Date.now() < until; n += 1) {
      const page = OPEN_PAGES[Math.floor(random() * OPEN_PAGES.length)] ?? "";
      last.set(page, `text ${n}`);
      await shared.write(page, `text ${n}`);
      await sleep(random() * 60);
    }
  }
  let pushes = 0;
  async function collaborate(): Promise<void> {
    while (Date.now() < until) {
      const files = { [`theirs/${pushes % 5}.html`]: String(pushes), "mutations/INDEX.md": `${pushes}\n` };
      await shared.colleague.push(files).then(
        () => {
          pushes += 1;
        },
        () => git(shared.colleague.dir, "reset", "--quiet", "--hard", "origin/main"),
      );
      await sleep(random() * 1_500);
    }
  }
  await Promise.all([
    edit(),
    collaborate(),
    ...logs.map(({ name, log }) => runWorker(program, name, log, { until, random })),
  ]);

  await withDesignRepo(async () => undefined, TIMES);
  for (const [page, text] of last) expect(await shared.read(page)).toBe(text);
  expect(await commitStudioChanges(OPEN_PAGES, "the last texts", TIMES)).toBe(true);
  for (const [page, text] of last) expect(await shared.published(page)).toBe(text);
  expect(await git(shared.dir, "status", "--porcelain", "--", "open", "theirs")).toBe("");

  const recorded = await git(shared.origin, "ls-tree", "-r", "--name-only", "main", "mutations");
  const failures: string[] = [];
  let successes = 0;
  for (const { log } of logs) {
    const newest = new Map<string, number>();
    for (const { n, job, done = [], error } of readWork(log)) {
      if (error) failures.push(error);
      else successes += 1;
      if (job === "record") for (const id of done) expect(recorded).toContain(`-${id}.md`);
      else for (const path of done) newest.set(path, n);
    }
    // The remote may have a newer version than the last one that was reported, because a job may have succeeded
    // although its process was killed.
    for (const [path, n] of newest)
      expect(Number(await shared.published(path)), path).toBeGreaterThanOrEqual(n);
  }
  // A push may only fail because a colleague was faster each time.
  expect(failures.filter((error) => !error.includes("[rejected]"))).toEqual([]);
  return { successes, pushes, failures: failures.length };
}

/*
 * Compares merging a card's worktree back with a shell script that does the same steps in git.
 * Both sides get a fresh worktree from `work` before each run, and both return a time they took
 * themselves, so preparing it isn't counted. Our side runs in a separate process, which gets its
 * orders as messages.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import { appendFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { build, stop } from "esbuild";
import type { Sandbox } from "../test/bench/sandbox.js";
import { compareTimes, type Measured, type Row } from "./measure.js";
import type { MergeOrder } from "./merge-worker.js";
import { fillRepo, run, withSite } from "./site.js";

const FILES = 1_000;

/**
 * Takes the worktree as `$1`, the repository as `$2` and the branch as `$3`. Main is merged into
 * the branch first, since `--ff-only` would otherwise refuse the way back. The worktree goes
 * before the branch, because git doesn't delete a branch that is checked out.
 */
const BY_HAND = `
set -e
cd "$1"
git status --porcelain --untracked-files=no
git add -u
git commit -m Work
git -C "$2" fetch origin main
git merge --no-edit main
git -C "$2" merge --ff-only "$3"
git -C "$2" push origin main
git -C "$2" worktree remove "$1"
git -C "$2" branch -d "$3"
`;

/**
 * Starts a worker about as large as the server. This process is larger, because it also holds all measuring tools, and
 * would take longer to start git.
 */
async function startWorker(sandbox: Sandbox) {
  const outfile = join(sandbox.root, "merge-worker.mjs");
  await build({
    entryPoints: [resolve(import.meta.dirname, "merge-worker.ts")],
    outfile,
    bundle: true,
    platform: "node",
    format: "esm",
    logLevel: "error",
  });
  // Ends esbuild's own process. Otherwise it would be reported as left running.
  await stop();
  const worker = fork(outfile, { env: sandbox.env, stdio: ["ignore", "ignore", "inherit", "ipc"] });
  sandbox.onClose(() => worker.kill("SIGKILL"));
  // Answers carry no id, and `once` takes the next message whatever it belongs to. So send one
  // order at a time. An answer that isn't a number describes an incomplete merge and is thrown.
  return async (order: MergeOrder): Promise<number> => {
    worker.send(order);
    const [time] = await once(worker, "message");
    if (typeof time !== "number") throw new Error(String(time));
    return time;
  };
}

function mergeBack(): Promise<Measured> {
  return withSite(async (site) => {
    const { sandbox, repo } = site;
    await fillRepo(site, FILES);
    const merge = await startWorker(sandbox);
    let count = 0;
    /** Creates a worktree with uncommitted changes, and a new commit on its base. */
    async function work(): Promise<MergeOrder> {
      const id = `work-${count++}`;
      const folder = join(sandbox.worktreeDir, id);
      await run("git", ["worktree", "add", "--quiet", "-b", `plenara/${id}`, folder], { cwd: repo });
      appendFileSync(join(folder, "part-0/file-0.txt"), `${id}\n`);
      // Changes another file than the worktree does, so the merge has real work but no conflict.
      appendFileSync(join(repo, "part-1/file-100.txt"), `${id}\n`);
      await run("git", ["commit", "--quiet", "--all", "--message=Meanwhile"], { cwd: repo });
      await run("git", ["push", "--quiet"], { cwd: repo });
      return { repo, folder, id };
    }
    // An unmeasured first merge, so that what the worker does just once isn't counted.
    await merge(await work());
    return compareTimes(
      9,
      async () => {
        const { id, folder } = await work();
        const start = performance.now();
        await run("sh", ["-c", BY_HAND, "by-hand", folder, repo, `plenara/${id}`]);
        return performance.now() - start;
      },
      async () => merge(await work()),
    );
  });
}

export const mergeBackRow: Row = {
  path: "merging a card back",
  tool: "the same git commands in a script",
  unit: "ms",
  aim: { times: 1.3 },
  measure: mergeBack,
};

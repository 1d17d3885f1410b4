/*
 * Compares the first snapshot of a large repository with git adding the same files to a new bare
 * repository. Both sides delete their earlier result before they take the start time, so each run
 * starts from nothing and the deleting does not count.
 */
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { SnapshotStore } from "../server/focus/snapshots/snapshot-store.js";
import { compareTimes, type Measured, type Row } from "./measure.js";
import { fillRepo, run, withSite } from "./site.js";

const FILES = 50_000;

function firstSnapshot(): Promise<Measured> {
  return withSite(async (site) => {
    const { sandbox, repo } = site;
    await fillRepo(site, FILES);
    const bare = join(sandbox.root, "bare.git");
    // Each call opens a new store, so nothing held in memory by the removed one can speed up the
    // capture.
    const openStore = () => new SnapshotStore(join(sandbox.root, "snapshots"), repo);
    return compareTimes(
      5,
      async () => {
        // With force, the first run passes although there is nothing to delete yet.
        await rm(bare, { recursive: true, force: true });
        const start = performance.now();
        await run("git", ["init", "--quiet", "--bare", bare]);
        // Keeps the objects and index in the bare folder, so the repository's own git data stays
        // untouched.
        await run("git", ["--git-dir", bare, "--work-tree", repo, "add", "--all"]);
        return performance.now() - start;
      },
      async () => {
        await openStore().remove();
        const start = performance.now();
        const result = await openStore().capture("session");
        if (!result.ok) throw new Error(result.reason);
        return performance.now() - start;
      },
    );
  });
}

export const firstSnapshotRow: Row = {
  path: `first snapshot, ${FILES} files`,
  tool: "git add -A into a new repository",
  unit: "ms",
  aim: { times: 1.2 },
  measure: firstSnapshot,
};

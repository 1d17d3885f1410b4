import { open } from "node:fs/promises";
import { join } from "node:path";
import { resolveGitEntry } from "../../store/trust/git-scan/git-folders.js";
import { FILES_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";
import { gitRead } from "../git/run-git.js";

/**
 * Writes an agent's new commits to the disk before they are merged. Otherwise the system keeps them in memory for half
 * a minute, and on some laptops for ten minutes. If the power fails in that time, their files are empty, and git can no
 * longer read the base.
 */
export async function flushCommits(repo: string, tip: string, base: string): Promise<void> {
  const git = await resolveGitEntry(repo);
  // Without `--missing`, a partial clone fetches what it lacks, file by file.
  const options = ["--objects", "--no-object-names", "--missing=allow-any"];
  const { stdout } = await gitRead(repo, ["rev-list", ...options, tip, `^${base}`]);
  if (!git) return;
  await mapInParallel(stdout.split("\n").filter(Boolean), FILES_AT_ONCE, (id) =>
    // Ignore missing files. Packed objects have no file of their own, and git itself writes packs to disk at once.
    syncFile(join(git.commonDir, "objects", id.slice(0, 2), id.slice(2))).catch(() => undefined),
  );
}

async function syncFile(path: string): Promise<void> {
  const file = await open(path, "r");
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}

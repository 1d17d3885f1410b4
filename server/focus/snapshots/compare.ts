import { copyFile, stat, utimes } from "node:fs/promises";
import { join } from "node:path";
import { FILES_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";
import type { GitPath } from "../git-path.js";
import { CHECK_IGNORE, checkIgnoreInput, ignoredPaths, parseCheckIgnore } from "../watch/ask-git.js";
import { type Change, parseChanges } from "./changes.js";
import { createPathCheck } from "./check-path.js";
import { markOlderFiles } from "./older-files.js";
import { SnapshotStepError, type StoreGit } from "./store-git.js";
import { updateIndex } from "./update-index.js";

/**
 * Returns what has changed in the folder since a snapshot. Uses a separate index, so that the index for captures
 * doesn't change.
 */
export async function changesSince(git: StoreGit, ref: string): Promise<Change[]> {
  await copyLastCaptureIndex(git);
  await updateIndex(git, "index-now");
  const args = ["diff", "--cached", "--name-status", "--no-renames", "-z", ref, "--"];
  const output = await git.step("diff", args, { index: "index-now", encoding: "latin1" });
  const changes = parseChanges(output);
  const ignored = await ignoredAmong(git, changes);
  // Also report changed `.gitignore` files that git ignores, because other files depend on their rules.
  const isRecordedRule = ({ status, path }: Change) => status !== "D" && isIgnoreFile(path);
  const known = changes.filter((change) => isRecordedRule(change) || !ignored.has(change.path));
  return markOlderFiles(git, ref, known);
}

/**
 * Uses the index of the last capture as the start for a comparison. Then only files that have changed since must be
 * read, and files in that index are compared even if they are ignored now.
 */
async function copyLastCaptureIndex({ dir }: StoreGit): Promise<void> {
  const [last, now] = [join(dir, "index"), join(dir, "index-now")];
  const [captured, compared] = await Promise.all([last, now].map((path) => stat(path).catch(() => null)));
  if (!captured || (compared && compared.mtimeMs >= captured.mtimeMs)) return;
  await copyFile(last, now);
  // Keep the original's time. Git uses it to find files that may have changed while the index was being written.
  const before = Math.floor(captured.mtimeMs) / 1000;
  await utimes(now, before, before);
}

export const isIgnoreFile = (path: GitPath) => path === ".gitignore" || path.endsWith("/.gitignore");

/**
 * Returns the paths that exist and that git ignores. A restore must not touch them. They may still be in a snapshot,
 * because a file can be recorded before it is ignored, and the rules of an outer repository don't apply to snapshots.
 */
export async function ignoredAmong(git: StoreGit, changes: readonly Change[]): Promise<Set<GitPath>> {
  const checkPath = createPathCheck(git.workdir);
  // Check whether files that git reports as deleted still exist, because they may only be ignored now.
  const missing = changes.filter(({ status }) => status === "D").map(({ path }) => path);
  const found = await mapInParallel(missing, FILES_AT_ONCE, checkPath);
  const recorded = changes.filter(({ status }) => status !== "D").map(({ path }) => path);
  const paths = [...recorded, ...missing.filter((_, at) => found[at] === "file")];
  if (paths.length === 0) return new Set();
  const [byFolder, byRepository] = await Promise.all([
    ignoredByFolder(git, paths),
    ignoredPaths(git.workdir, paths, { evenTracked: true, mustAnswer: true }),
  ]);
  return new Set([...byFolder, ...byRepository]);
}

async function ignoredByFolder(git: StoreGit, paths: readonly GitPath[]): Promise<Set<GitPath>> {
  const options = { encoding: "latin1", input: checkIgnoreInput(paths) } as const;
  const result = await git.run([...CHECK_IGNORE, "--no-index"], options);
  if (result.code !== 0 && result.code !== 1) throw new SnapshotStepError("check-ignore", result);
  return parseCheckIgnore(result.stdout);
}

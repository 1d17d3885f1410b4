import { copyFile, stat, utimes } from "node:fs/promises";
import { join } from "node:path";
import { FILES_AT_ONCE, mapSideBySide } from "../../store/trust/side-by-side.js";
import { type GitPath, terminated } from "../git-path.js";
import { ignoredPaths } from "../watch/ask-git.js";
import { type Change, parseChanges } from "./changes.js";
import { looksInto } from "./look-at.js";
import { SnapshotStepError, type StoreGit } from "./store-git.js";
import { takeIn } from "./take-in.js";

/** What became of the folder since a snapshot. The index of the captures stays as it is. */
export async function changesSince(git: StoreGit, ref: string): Promise<Change[]> {
  await beginWithLastCapture(git);
  await takeIn(git, "index-now");
  const args = ["diff", "--cached", "--name-status", "--no-renames", "-z", ref, "--"];
  const output = await git.step("diff", args, { index: "index-now", encoding: "latin1" });
  return withoutIgnored(git, parseChanges(output));
}

/** Only what changed since the last capture has to be read, and what that one knew is known, ignored or not. */
async function beginWithLastCapture({ dir }: StoreGit): Promise<void> {
  const [last, now] = [join(dir, "index"), join(dir, "index-now")];
  const [captured, compared] = await Promise.all([last, now].map((path) => stat(path).catch(() => null)));
  if (!captured || (compared && compared.mtimeMs >= captured.mtimeMs)) return;
  await copyFile(last, now);
  // By the index' own time git knows which files may have changed unseen while it was written.
  const before = Math.floor(captured.mtimeMs) / 1000;
  await utimes(now, before, before);
}

export const isIgnoreFile = (path: GitPath) => path === ".gitignore" || path.endsWith("/.gitignore");

/**
 * A file may have been recorded before it was ignored, and one that a repository around the folder ignores is
 * recorded always. While it is there, it is the user's and no change.
 */
export async function withoutIgnored(git: StoreGit, changes: readonly Change[]): Promise<Change[]> {
  const lookAt = looksInto(git.workdir);
  const found = await mapSideBySide(changes, FILES_AT_ONCE, ({ path }) => lookAt(path));
  const isThere = (_: Change, at: number) => found[at] === "file" || found[at] === "folder";
  const paths = changes.filter(isThere).map(({ path }) => path);
  if (paths.length === 0) return [...changes];
  const [ignored, ignoredAround] = await Promise.all([
    ignoredByFolder(git, paths),
    ignoredPaths(git.workdir, paths, { evenTracked: true }),
  ]);
  return changes.filter(({ path }) => isIgnoreFile(path) || !(ignored.has(path) || ignoredAround.has(path)));
}

async function ignoredByFolder(git: StoreGit, paths: readonly GitPath[]): Promise<Set<GitPath>> {
  const args = ["check-ignore", "-z", "--stdin", "--no-index"];
  const result = await git.run(args, { encoding: "latin1", input: terminated(paths) });
  if (result.code > 1 || result.code < 0) throw new SnapshotStepError("check-ignore", result);
  return new Set(result.stdout.split("\0").filter(Boolean));
}

import { copyFile, stat, utimes } from "node:fs/promises";
import { join } from "node:path";
import { FILES_AT_ONCE, mapSideBySide } from "../../store/trust/side-by-side.js";
import type { GitPath } from "../git-path.js";
import { CHECK_IGNORE, ignoreAnswer, ignoredPaths, ignoreQuestion } from "../watch/ask-git.js";
import { type Change, parseChanges } from "./changes.js";
import { looksInto } from "./look-at.js";
import { markOlderFiles } from "./older-files.js";
import { SnapshotStepError, type StoreGit } from "./store-git.js";
import { takeIn } from "./take-in.js";

/** What became of the folder since a snapshot. The index of the captures stays as it is. */
export async function changesSince(git: StoreGit, ref: string): Promise<Change[]> {
  await beginWithLastCapture(git);
  await takeIn(git, "index-now");
  const args = ["diff", "--cached", "--name-status", "--no-renames", "-z", ref, "--"];
  const output = await git.step("diff", args, { index: "index-now", encoding: "latin1" });
  const changes = parseChanges(output);
  const ignored = await ignoredAmong(git, changes);
  // A rule file that is recorded may ignore itself; what it rules depends on it all the same.
  const isRecordedRule = ({ status, path }: Change) => status !== "D" && isIgnoreFile(path);
  const known = changes.filter((change) => isRecordedRule(change) || !ignored.has(change.path));
  return markOlderFiles(git, ref, known);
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
 * Those of the paths that are there and that git ignores. They are the user's: a file may have been recorded before it
 * was ignored, and one that a repository around the folder ignores is recorded always.
 */
export async function ignoredAmong(git: StoreGit, changes: readonly Change[]): Promise<Set<GitPath>> {
  const lookAt = looksInto(git.workdir);
  // What git calls missing may be there all the same, unrecorded.
  const missing = changes.filter(({ status }) => status === "D").map(({ path }) => path);
  const found = await mapSideBySide(missing, FILES_AT_ONCE, lookAt);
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
  const options = { encoding: "latin1", input: ignoreQuestion(paths) } as const;
  const result = await git.run([...CHECK_IGNORE, "--no-index"], options);
  if (result.code !== 0 && result.code !== 1) throw new SnapshotStepError("check-ignore", result);
  return ignoreAnswer(result.stdout);
}

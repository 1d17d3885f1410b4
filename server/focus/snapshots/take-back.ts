import { realpath } from "node:fs/promises";
import { FILES_AT_ONCE, mapSideBySide } from "../../store/trust/side-by-side.js";
import { type GitPath, terminated, textOf } from "../git-path.js";
import type { Change } from "./changes.js";
import { isIgnoreFile, withoutIgnored } from "./compare.js";
import { looksInto } from "./look-at.js";
import { removeAddedFile } from "./remove-added-file.js";
import { SnapshotError, type StoreGit } from "./store-git.js";

const RESTORE_MS = 60_000;
const MAX_NAMES = 3;

/**
 * Takes back what changed in the folder since a snapshot, and gives the changes that were the turn's to take back.
 * They are listed by the ignore rules of now: a file that is ignored now is in no snapshot, and would be lost.
 */
export async function takeBack(git: StoreGit, ref: string, changes: readonly Change[]): Promise<Change[]> {
  const root = await realpath(git.workdir);
  const rules = changes.filter(({ path }) => isIgnoreFile(path));
  const others = changes.filter(({ path }) => !isIgnoreFile(path));
  const left = await bringBack(git, root, ref, rules);
  // What was ignored then is not the turn's either, though the turn may have removed the rule.
  const rest = rules.length > 0 ? await withoutIgnored(git, others) : others;
  left.push(...(await bringBack(git, root, ref, rest)));
  if (left.length > 0) {
    const names = left.slice(0, MAX_NAMES).map(textOf).join(", ");
    const more = left.length > MAX_NAMES ? ` and ${left.length - MAX_NAMES} more` : "";
    throw new SnapshotError(`Everything was restored except ${names}${more}`);
  }
  const taken = new Set([...rules, ...rest]);
  return changes.filter((change) => taken.has(change));
}

/** Gives the paths at which something stands in the way. */
async function bringBack(
  git: StoreGit,
  root: string,
  ref: string,
  changes: readonly Change[],
): Promise<GitPath[]> {
  const left: GitPath[] = [];
  for (const { status, path } of changes) {
    if (status === "A" && !(await removeAddedFile(root, path))) left.push(path);
  }
  const wanted = changes.filter(({ status }) => status !== "A").map(({ path }) => path);
  const found = await mapSideBySide(wanted, FILES_AT_ONCE, looksInto(root));
  // To put a file in the place of a folder, git would remove the folder with all that no snapshot holds.
  const isFree = (_: GitPath, at: number) => found[at] === "nothing" || found[at] === "file";
  const free = wanted.filter(isFree);
  if (free.length > 0) {
    const args = [
      "restore",
      `--source=${ref}`,
      "--worktree",
      "--pathspec-from-file=-",
      "--pathspec-file-nul",
    ];
    await git.step("restore", args, {
      timeoutMs: RESTORE_MS,
      env: { GIT_LITERAL_PATHSPECS: "1" },
      encoding: "latin1",
      input: terminated(free),
    });
  }
  return [...left, ...wanted.filter((path, at) => !isFree(path, at))];
}

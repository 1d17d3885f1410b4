import { join } from "node:path";
import { cloneGit, cloneGitLine, withTempFolder } from "./clone-git.js";
import { emptyTreeOf } from "./clone-state.js";

const NOTE = "Open edits that newer work of the team has replaced";

/** Saves the current content of these files in the clone's list of stashes, where the user can find it. */
export async function stashFiles(dir: string, paths: readonly string[], emptyTree: string): Promise<void> {
  if (paths.length > 0) {
    await withTempFolder(dir, (workshop) => storeEdits(dir, paths, emptyTree, join(workshop, "index")));
  }
}

/** Stashes all uncommitted edits below a path, before something else replaces them. */
export async function stashEditsBelow(dir: string, path: string): Promise<void> {
  const { stdout } = await cloneGit(dir, ["ls-files", "-z", "--modified", "--others", "--", path]);
  const open = [...new Set(stdout.split("\0").filter(Boolean))];
  if (open.length > 0) await stashFiles(dir, open, await emptyTreeOf(dir));
}

async function storeEdits(
  dir: string,
  paths: readonly string[],
  emptyTree: string,
  index: string,
): Promise<void> {
  const head = await cloneGitLine(dir, ["rev-parse", "-q", "--verify", "HEAD"], { check: false });
  const base = head || (await commitTree(dir, emptyTree, []));
  await cloneGit(dir, ["read-tree", base], { index });
  const untouched = await cloneGitLine(dir, ["write-tree"], { index });
  const input = paths.map((path) => `${path}\0`).join("");
  await cloneGit(dir, ["update-index", "-z", "--add", "--remove", "--replace", "--stdin"], {
    index,
    input,
  });
  const edited = await cloneGitLine(dir, ["write-tree"], { index });
  if (edited === untouched) return;
  // Git expects a stash to be a commit of the files, on top of the base commit and of a commit with what was staged.
  const staged = await commitTree(dir, untouched, [base]);
  await cloneGit(dir, ["stash", "store", "-m", NOTE, await commitTree(dir, edited, [base, staged])]);
}

function commitTree(dir: string, tree: string, parents: readonly string[]): Promise<string> {
  const args = parents.flatMap((parent) => ["-p", parent]);
  return cloneGitLine(dir, ["commit-tree", tree, ...args, "-m", NOTE]);
}

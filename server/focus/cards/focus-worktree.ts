import { join } from "node:path";
import type { FocusSession } from "../../../common/records/focus-session.js";
import { slugify } from "../../../common/slug.js";
import { readRefs } from "../../agents/git/read-refs.js";
import { getFocusWorktreesDir } from "../../store/paths.js";
import { askGit } from "../git/ask-git.js";
import { addWorktree, isNameTaken } from "./own-worktree.js";

export interface FocusWorktree {
  path: string;
  branch: string;
}

const MAX_SLUG_CHARACTERS = 40;

/**
 * Creates a worktree of the folder's repository on its own branch, or returns the existing one with that name. Throws
 * if another project uses the name.
 */
export async function createFocusWorktree(
  folder: string,
  { name, base }: { name: string; base: string },
  others: readonly FocusSession[],
  root = getFocusWorktreesDir(),
): Promise<FocusWorktree> {
  const top = await askGit(folder, ["rev-parse", "--show-toplevel"], 5_000);
  if (top.code !== 0) throw new Error("This folder is not a Git repository.");
  if (base.startsWith("-")) throw new Error("Invalid base branch");
  const repo = top.stdout.replace(/\n$/, "");
  const known = await readRefs(repo, [`refs/heads/${base}`, `refs/remotes/origin/${base}`]);
  if (known.size === 0) throw new Error(`No branch named ${base}.`);

  const slug = slugify(name).slice(0, MAX_SLUG_CHARACTERS).replace(/-+$/, "") || "session";
  const worktree = { path: join(root, slug), branch: `focus/${slug}` };
  if (await isNameTaken(repo, worktree, others))
    throw new Error(`Another project has a worktree called ${slug}. Choose another name.`);
  await addWorktree(repo, { ...worktree, baseRef: base });
  return worktree;
}

import { join, relative, resolve, sep } from "node:path";
import { entryExists } from "../../lib/file-there.js";
import { foldersUpwards } from "../../lib/paths-inside.js";
import { readRegularFile } from "../../store/trust/regular-file.js";

/**
 * Converts a path in a linked worktree to the same path in the repository's main checkout, where it may not exist. Null
 * if the path isn't in a linked worktree. A worktree's `.git` file says which checkout it belongs to.
 */
export async function mainCheckoutOf(path: string): Promise<string | null> {
  const wanted = resolve(path);
  for (const top of foldersUpwards(wanted)) {
    const entry = join(top, ".git");
    if (!(await entryExists(entry))) continue;
    const link = await readRegularFile(entry).catch(() => "");
    const gitDir = /^gitdir: (.+)$/m.exec(link.toString())?.[1] ?? "";
    const [checkout, inside] = resolve(top, gitDir).split(join(sep, ".git", "worktrees", sep));
    return checkout && inside !== undefined ? join(checkout, relative(top, wanted)) : null;
  }
  return null;
}

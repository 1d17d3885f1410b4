import { randomUUID } from "node:crypto";
import { mkdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { isLeftOutOfRepo } from "../../../common/designs/file-rules.js";
import { replaceFile } from "../../lib/atomic-write.js";
import { assertPlainName } from "../../lib/plain-name.js";
import { cloneGit, cloneGitLine } from "../repo/clone-git.js";

/**
 * Returns the ref for the state of the site that a card's branch has merged. Newer states are committed on top of it,
 * so that a merge brings only the difference.
 */
export const siteRef = (cardId: string) => `refs/plenara/site/${assertPlainName(cardId, "card id")}`;
/**
 * Returns the ref for what the card last pushed to its own folder in the shared repository. It can differ from
 * `siteRef`, because the site's source may have moved to another card's folder since.
 */
export const pushedRef = (cardId: string) => `refs/plenara/pushed/${assertPlainName(cardId, "card id")}`;
/**
 * Returns the ref for the commit whose pages are online. If a push has to be repeated later, it uses this commit and
 * not what the agent has written since.
 */
export const publishedRef = (cardId: string) =>
  `refs/plenara/published/${assertPlainName(cardId, "card id")}`;

/** Git's mode for a symlink. */
export const LINK = "120000";

export async function commitAt(repo: string, ref: string): Promise<string | null> {
  const args = ["rev-parse", "--verify", "--quiet", `${ref}^{commit}`];
  return (await cloneGitLine(repo, args, { check: false })) || null;
}

/** Commits these pages in a folder, on top of `parent`. Returns `parent` if nothing differs. */
export async function commitSite(
  repo: string,
  parent: string,
  folder: string,
  pages: string,
  message: string,
): Promise<string> {
  const index = join(
    await cloneGitLine(repo, ["rev-parse", "--path-format=absolute", "--git-dir"]),
    `plenara-index-${randomUUID()}`,
  );
  const git = (args: readonly string[], input?: string) =>
    cloneGit(repo, args, { index, input, encoding: "latin1" });
  try {
    await git(["read-tree", parent]);
    const before = await filesIn(repo, parent, folder);
    const now = new Set((await filesIn(repo, pages, "")).map(({ path }) => path));
    if (before.length > 0) {
      const gone = before.map(({ path }) => `0 ${"0".repeat(parent.length)}\t${folder}/${path}\0`);
      await git(["update-index", "-z", "--index-info"], gone.join(""));
    }
    await git(["read-tree", `--prefix=${folder}/`, pages]);
    // Keep the files that are never published, because otherwise a merge would delete them from the agent's folder.
    const isLeftOut = ({ mode, path }: TreeFile) => mode === LINK || isLeftOutOfRepo(path);
    const kept = before.filter((file) => isLeftOut(file) && !now.has(file.path));
    if (kept.length > 0) {
      const lines = kept.map(({ mode, id, path }) => `${mode} ${id}\t${folder}/${path}\0`);
      await git(["update-index", "-z", "--index-info"], lines.join(""));
    }
    const tree = (await git(["write-tree"])).stdout.trim();
    if (tree === (await cloneGitLine(repo, ["rev-parse", `${parent}^{tree}`]))) return parent;
    return await cloneGitLine(repo, ["commit-tree", tree, "-p", parent, "-m", message]);
  } finally {
    await rm(index, { force: true });
  }
}

interface TreeFile {
  mode: string;
  id: string;
  path: string;
}

async function filesIn(repo: string, tree: string, folder: string): Promise<TreeFile[]> {
  const args = ["ls-tree", "-r", "-z", "--full-tree", folder ? `${tree}:${folder}` : tree];
  const { stdout } = await cloneGit(repo, args, { check: false, encoding: "latin1" });
  return stdout.split("\0").flatMap((line) => {
    const [, mode = "", id = "", path = ""] = /^(\d+) \w+ (\w+)\t([\s\S]+)$/.exec(line) ?? [];
    return path ? [{ mode, id, path }] : [];
  });
}

/** Makes git keep every byte of a site's pages, whatever attributes the site or the user has set. */
export async function keepBytes(repo: string): Promise<void> {
  const info = await cloneGitLine(repo, ["rev-parse", "--path-format=absolute", "--git-path", "info"]);
  const path = join(info, "attributes");
  const rule = "* -text -eol -ident -filter -working-tree-encoding\n";
  const known = await readFile(path, "utf8").catch(() => "");
  if (known.includes(rule)) return;
  await mkdir(info, { recursive: true });
  await replaceFile(path, known + rule, { mode: 0o644, flush: false });
}

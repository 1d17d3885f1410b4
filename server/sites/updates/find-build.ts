import { repoPathError } from "../registry/path-rules.js";
import { cloneGitLine } from "../repo/clone-git.js";

export interface FoundBuild {
  tree: string;
  /** The folder with the pages; "" for the whole repository. */
  folder: string;
  hasIndex: boolean;
}

/**
 * Finds a site's pages: in the `output` folder below the site's path if that has an index page, otherwise in the path
 * itself. Null if there is no such path.
 */
export async function findBuild(repo: string, commit: string, repoPath: string): Promise<FoundBuild | null> {
  if (repoPathError(repoPath)) return null;
  const segments = repoPath.split("/").filter((part) => part && part !== ".");
  const [output, itself] = [[...segments, "output"], segments].map((parts) => parts.join("/"));
  for (const folder of [output ?? "", itself ?? ""]) {
    const hasIndex = (await objectAt(repo, `${commit}:${folder ? `${folder}/` : ""}index.html`)) !== null;
    if (!hasIndex && folder === output) continue;
    const tree = await objectAt(repo, `${commit}:${folder}`);
    if (tree && (await cloneGitLine(repo, ["cat-file", "-t", tree])) === "tree")
      return { tree, folder, hasIndex };
  }
  return null;
}

async function objectAt(repo: string, name: string): Promise<string | null> {
  const line = await cloneGitLine(repo, ["rev-parse", "--verify", "--quiet", name], { check: false });
  return line || null;
}

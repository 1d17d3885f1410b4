import type { AgentsContext } from "../../agents/context.js";
import { gitRead } from "../../agents/git/run-git.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";

/** What a card begins from when nobody chose: the project's own choice, else the branch that its folder is on. */
export async function defaultBaseRef(
  { registry }: Pick<AgentsContext, "registry">,
  slug: string,
): Promise<string> {
  const project = await registry.get(slug);
  const chosen = project?.cardDefaults?.baseRef?.trim();
  if (chosen) return chosen;
  if (!project?.repoPath) return "main";
  try {
    const { code, stdout } = await gitRead(project.repoPath, ["rev-parse", "--abbrev-ref", "HEAD"]);
    const branch = code === 0 ? stdout.trim() : "";
    return branch && branch !== "HEAD" ? branch : "main";
  } catch (error) {
    if (error instanceof FolderNotTrustedError) throw error;
    return "main";
  }
}

import type { AgentsContext } from "../../agents/context.js";
import { checkedOutBranch } from "../../agents/git/refs.js";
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
    return (await checkedOutBranch(project.repoPath)) ?? "main";
  } catch (error) {
    if (error instanceof FolderNotTrustedError) throw error;
    return "main";
  }
}

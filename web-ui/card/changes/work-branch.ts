import { branchForWorktree } from "../../../common/worktree-label.js";
import type { OpenCard } from "../use-open-card.js";

/**
 * Returns the branch of the card's own worktree. Null if the card works in the project's folder, hasn't started or is
 * completed.
 */
export function workBranchOf({ session, project }: Pick<OpenCard, "session" | "project">): string | null {
  const workspace = session?.workspacePath;
  if (!workspace || !project || workspace === project.repoPath || session.state === "completed") return null;
  return branchForWorktree(workspace);
}

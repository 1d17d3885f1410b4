import { branchForWorktree } from "../../../common/worktree-label.js";
import type { OpenCard } from "../use-open-card.js";

/** The branch that a card's agent works on, apart from the project's own folder; null when there is none (any more). */
export function workBranchOf({ session, project }: Pick<OpenCard, "session" | "project">): string | null {
  const workspace = session?.workspacePath;
  if (!workspace || !project || workspace === project.repoPath || session.state === "completed") return null;
  return branchForWorktree(workspace);
}

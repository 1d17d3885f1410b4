import { openBoardStore } from "../board/open-board-store.js";
import { loadConfig } from "../config.js";
import { ProjectRegistry } from "../projects/project-registry.js";
import { isCoworkRepo, isWordpressDeploysRepo } from "./cowork-cards.js";

/**
 * Checks whether a worktree holds the only copy of a card's result, and the card still exists to show it. Such results
 * are never merged. Throws if the board can't be read.
 */
export async function isResultOfCard(repoPath: string, cardId: string): Promise<boolean> {
  if (!isCoworkRepo(repoPath) && !isWordpressDeploysRepo(repoPath)) return false;
  const [config, projects] = await Promise.all([loadConfig(), new ProjectRegistry().listWithSlugs()]);
  for (const project of projects.filter((project) => project.repoPath === repoPath)) {
    if (await (await openBoardStore(project.slug, config)).getCard(cardId)) return true;
  }
  return false;
}

import { openBoardStore } from "../board/open-board-store.js";
import { loadConfig } from "../config.js";
import { ProjectRegistry } from "../projects/project-registry.js";
import { isCoworkRepo, isWordpressDeploysRepo } from "./cowork-cards.js";

/**
 * Whether a worktree is all there is of what a card has made, and the card is still there to show it. Such work is
 * merged nowhere. Fails while the board can't be read.
 */
export async function isResultOfCard(repoPath: string, cardId: string): Promise<boolean> {
  if (!isCoworkRepo(repoPath) && !isWordpressDeploysRepo(repoPath)) return false;
  const [config, projects] = await Promise.all([loadConfig(), new ProjectRegistry().listWithSlugs()]);
  for (const project of projects.filter((project) => project.repoPath === repoPath)) {
    if (await (await openBoardStore(project.slug, config)).getCard(cardId)) return true;
  }
  return false;
}

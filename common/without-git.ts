/** Shown for a folder that isn't in a repository. Otherwise the user would think that nothing has changed. */
export const WITHOUT_GIT = "This folder isn't kept with git, so its changes can't be shown.";

/** Names a repository after its folder. */
export function repositoryName(folder: string): string {
  return folder.split(/[/\\]/).findLast(Boolean) ?? folder;
}

/** Explains why cards can't use a folder that is only part of a repository. */
export function partOfRepository(folder: string, repository: string): string {
  const part = `${folder} is a part of the repository ${repositoryName(repository)}.`;
  return `${part} Tasks need the whole of it, to work in copies of their own.`;
}

/**
 * Explains that a card's agent works in the folder itself, because it can't get a worktree. `reason` starts the
 * sentence.
 */
export function worksInFolder(reason: string, isClaude: boolean): string {
  const sentence = `${reason}, so ${isClaude ? "Claude" : "the agent"} works in the folder itself.`;
  return `${sentence} Plenara can't undo what a task does there. In Focus it can.`;
}

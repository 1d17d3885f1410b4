/** For a folder that no repository holds: whoever looks for its changes there would take them for none. */
export const WITHOUT_GIT = "This folder isn't kept with git, so its changes can't be shown.";

/** A repository is called by its folder. */
export function repositoryName(folder: string): string {
  return folder.split(/[/\\]/).findLast(Boolean) ?? folder;
}

/** For a folder that only a part of a repository lies in. */
export function partOfRepository(folder: string, repository: string): string {
  const part = `${folder} is a part of the repository ${repositoryName(repository)}.`;
  return `${part} Tasks need the whole of it, to work in copies of their own.`;
}

/** For a task whose folder can give it no copy of its own, for the reason that comes first. */
export function worksInFolder(reason: string, isClaude: boolean): string {
  const place = `${reason}, so ${isClaude ? "Claude" : "the agent"} works in the folder itself.`;
  return `${place} Plenara can't undo what a task does there. In Focus it can.`;
}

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

/** The branch that every card of Cowork's own repository begins from. Nothing is ever merged into it. */
export const COWORK_BASE_REF = "cowork-base";
export const COWORK_PROJECT_NAME = "Cowork";
export const COWORK_REPO_FOLDER = "cowork-repo";

/**
 * Whether a project carries out what Cowork asks for, for the page, which does not know the data directory. The folder
 * decides: the project may be renamed, and another one may have its name.
 */
export function isInCoworkFolder({ repoPath }: { repoPath: string }): boolean {
  return /[^/\\]*$/.exec(repoPath)?.[0] === COWORK_REPO_FOLDER;
}

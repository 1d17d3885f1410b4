/** The branch that every card in Cowork's own repository starts from. Nothing is ever merged into it. */
export const COWORK_BASE_REF = "cowork-base";
export const COWORK_PROJECT_NAME = "Cowork";
export const COWORK_REPO_FOLDER = "cowork-repo";

/**
 * Whether a project is the one that runs Cowork's requests. Goes by the folder's name, because the page doesn't know
 * the data directory, and projects can be renamed.
 */
export function isInCoworkFolder({ repoPath }: { repoPath: string }): boolean {
  return /[^/\\]*$/.exec(repoPath)?.[0] === COWORK_REPO_FOLDER;
}

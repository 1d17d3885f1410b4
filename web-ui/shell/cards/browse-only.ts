/** Says why agents can't start in a project that was joined without its files. */
export const BROWSE_ONLY = "Browse only — the project's files aren't on this computer.";

export function isBrowseOnly(project: { repoPath: string } | undefined): boolean {
  return project?.repoPath === "";
}

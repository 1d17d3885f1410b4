import { isRemoteRepoUrl, normalizeRepoIdentity } from "../../../common/repo-identity.js";
import { DESIGN_DNA_PROJECT_NAME } from "../../../common/team-project.js";
import type { RpcOutputs } from "../../kit/rpc.js";
import type { FilesChoice } from "./files-choice.js";

export type TeamProject = RpcOutputs["project"]["cloudProjects"][number];

/**
 * Whether this is the project for designs. It always uses a folder that the app manages, whatever the user has chosen.
 */
export function isDesignProject({ name }: TeamProject): boolean {
  return name === DESIGN_DNA_PROJECT_NAME;
}

/** Returns the address that the project can be cloned from. Null if there is none. */
export function remoteUrlOf({ repo_url: url }: TeamProject): string | null {
  return url && isRemoteRepoUrl(url) ? url : null;
}

export function namesSameRepository(origin: string | null, url: string): boolean {
  if (origin === null) return false;
  const key = normalizeRepoIdentity(origin);
  return origin === url || (key !== null && key === normalizeRepoIdentity(url));
}

/** Returns the team project whose repository is in the chosen folder. Null if there is none. */
export function matchingProject(
  projects: readonly TeamProject[],
  files: FilesChoice | null,
): TeamProject | null {
  if (files?.kind !== "existing") return null;
  const matches = (project: TeamProject) => {
    const url = remoteUrlOf(project);
    return url !== null && namesSameRepository(files.origin, url);
  };
  return projects.find(matches) ?? null;
}

export function lacksAddress(project: TeamProject, files: FilesChoice | null): boolean {
  return files?.kind === "clone" && remoteUrlOf(project) === null && !isDesignProject(project);
}

/**
 * Returns the projects that match the search: the chosen folder's project first, and those that can't be cloned last.
 */
export function projectsToJoin(
  projects: readonly TeamProject[],
  files: FilesChoice | null,
  search: string,
): TeamProject[] {
  const matched = matchingProject(projects, files);
  const words = search.trim().toLowerCase();
  const rank = (project: TeamProject) => (project === matched ? 0 : lacksAddress(project, files) ? 2 : 1);
  return projects
    .filter(({ slug, name }) => [slug, name].some((text) => text.toLowerCase().includes(words)))
    .sort((a, b) => rank(a) - rank(b));
}

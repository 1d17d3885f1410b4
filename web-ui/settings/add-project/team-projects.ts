import { isRemoteRepoUrl, normalizeRepoIdentity } from "../../../common/repo-identity.js";
import { DESIGN_DNA_PROJECT_NAME } from "../../../common/team-project.js";
import type { RpcOutputs } from "../../kit/rpc.js";
import type { FilesChoice } from "./files-choice.js";

/** A project of the team cloud. */
export type TeamProject = RpcOutputs["project"]["cloudProjects"][number];

/** Designs are worked on in a folder that the app keeps, whatever the user chose. */
export function isDesignProject({ name }: TeamProject): boolean {
  return name === DESIGN_DNA_PROJECT_NAME;
}

/** The address from which the project can be cloned. */
export function remoteUrlOf({ repo_url: url }: TeamProject): string | null {
  return url && isRemoteRepoUrl(url) ? url : null;
}

export function namesSameRepository(origin: string | null, url: string): boolean {
  if (origin === null) return false;
  const key = normalizeRepoIdentity(origin);
  return origin === url || (key !== null && key === normalizeRepoIdentity(url));
}

/** The team's project whose repository lies in the chosen folder. */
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

/** What the list offers: first the project of the chosen folder, last those that can't be cloned. */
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

/*
 * Filters projects by name, path or id, ignoring case and outer spaces. A blank search keeps all,
 * in order.
 */
import type { ProjectRecord } from "./groups.js";

type Searched = Pick<ProjectRecord, "id" | "name" | "repoPath">;

export function matchingProjects<Project extends Searched>(
  projects: readonly Project[],
  search: string,
): Project[] {
  const wanted = search.trim().toLowerCase();
  return projects.filter(({ id, name, repoPath }) =>
    [name, repoPath, id].some((text) => text.toLowerCase().includes(wanted)),
  );
}

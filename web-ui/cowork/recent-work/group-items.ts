import type { CoworkerProject } from "../../../common/records/cowork.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";

/** Which items a list shows: all, those without a project ("main"), or those of the project with this id. */
export type ProjectScope = "all" | "main" | (string & {});

export interface WorkGroup {
  key: string;
  label: string;
  items: readonly CoworkItem[];
  project?: Readonly<CoworkerProject>;
}

type Projects = readonly Readonly<CoworkerProject>[];

/**
 * Returns the scope's items that aren't archived. The items of an archived project count as items without a project.
 */
export function itemsInScope(
  items: readonly CoworkItem[],
  projects: Projects,
  scope: ProjectScope,
): CoworkItem[] {
  const active = new Set(activeProjects(projects).map(({ id }) => id));
  return items.filter(({ archived, projectId }) => {
    if (archived) return false;
    if (scope === "all") return true;
    return scope === "main" ? !projectId || !active.has(projectId) : projectId === scope;
  });
}

export function activeProjects(projects: Projects): Readonly<CoworkerProject>[] {
  return projects.filter(({ archived }) => !archived);
}

/** Returns the groups of Recent work. Leaves out empty groups, except for the project that the list is filtered by. */
export function groupRecentWork(
  items: readonly CoworkItem[],
  projects: Projects,
  shownProject: string | null,
): WorkGroup[] {
  const active = activeProjects(projects);
  const known = new Set(active.map(({ id }) => id));
  const work = items.filter(({ archived }) => !archived).sort(byRecentUpdate);
  const others = work.filter(({ pinned }) => !pinned);
  const rest = others.filter(({ type }) => type !== "dna");
  const groups: WorkGroup[] = [
    { key: "pinned", label: "Pinned", items: work.filter(({ pinned }) => pinned) },
    { key: "dna", label: "Vediza DAV", items: others.filter(({ type }) => type === "dna") },
    ...active.map((project) => ({
      key: `project:${project.id}`,
      label: project.name,
      items: rest.filter(({ projectId }) => projectId === project.id),
      project,
    })),
    {
      key: "chats",
      label: "Chats and tasks",
      items: rest.filter(({ projectId }) => !projectId || !known.has(projectId)),
    },
  ];
  return groups.filter(({ items, project }) => items.length > 0 || (project && project.id === shownProject));
}

function byRecentUpdate(a: CoworkItem, b: CoworkItem): number {
  return newestFirst(a.updatedAt, b.updatedAt) || newestFirst(a.createdAt, b.createdAt);
}

/** Compares times as text, because they all have the same format. */
function newestFirst(a = "", b = ""): number {
  if (a === b) return 0;
  return a < b ? 1 : -1;
}

/** Returns the collapsed groups from what the browser has stored, without invalid entries. */
export function parseCollapsedSections(stored: Readonly<Record<string, unknown>>): Record<string, true> {
  return Object.fromEntries(
    Object.entries(stored).flatMap(([key, isCollapsed]) => (isCollapsed === true ? [[key, true]] : [])),
  );
}

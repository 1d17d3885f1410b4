import type { CoworkerItem, Patch } from "../../../common/records/cowork.js";

interface PlannedChange {
  id: string;
  patch: Patch<CoworkerItem>;
}

/**
 * Returns the changes to a project's items when the project is removed: they go to the main list or into the archive.
 */
export function planProjectRemoval(
  items: readonly CoworkerItem[],
  projectId: string,
  mode: "move-to-main" | "archive",
): PlannedChange[] {
  const patch = mode === "archive" ? { archived: true } : { projectId: undefined };
  return items.filter((item) => item.projectId === projectId).map(({ id }) => ({ id, patch }));
}

/** Returns the changes that restore all archived items of a project, whenever they were archived. */
export function planProjectRestore(items: readonly CoworkerItem[], projectId: string): PlannedChange[] {
  return items
    .filter((item) => item.projectId === projectId && item.archived)
    .map(({ id }) => ({ id, patch: { archived: false } }));
}

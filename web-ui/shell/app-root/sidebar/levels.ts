import { counted } from "../../../kit/counted.js";
import { orderAfterDrop } from "../../../kit/drag/drag-order.js";
import type { Drop } from "../../../kit/drag/drag-store.js";

/** The fields of a group or project that decide its position. */
export interface Placed {
  id: string;
  name: string;
  position?: number;
  /** The group that contains this group. */
  parentId?: string | null;
  /** The group that contains this project. */
  parentFolderId?: string | null;
}

/** The content of one group, or of the top level. */
export interface Level<G extends Placed = Placed, P extends Placed = Placed> {
  groups: G[];
  projects: P[];
}

/** Returns the group that an item belongs to in the server's records, even if that group no longer exists. */
export function groupOf({ parentId, parentFolderId }: Placed): string | null {
  return parentId ?? parentFolderId ?? null;
}

/** Returns the sorted groups and projects of a level. `parent` is null for the top level. */
export function levelOf<G extends Placed, P extends Placed>(
  parent: string | null,
  all: Level<G, P>,
): Level<G, P> {
  const known = new Set(all.groups.map(({ id }) => id));
  return {
    groups: placedIn(parent, all.groups, known),
    projects: placedIn(parent, all.projects, known),
  };
}

/**
 * Returns the sorted items of a level. The top level ends with the items whose group no longer exists, because they
 * would be shown nowhere else.
 */
function placedIn<Item extends Placed>(
  parent: string | null,
  items: readonly Item[],
  known: ReadonlySet<string>,
): Item[] {
  const own = items.filter((item) => groupOf(item) === parent).sort(inOrder);
  if (parent !== null) return own;
  const lost = items.filter((item) => {
    const group = groupOf(item);
    return group !== null && !known.has(group);
  });
  return [...own, ...lost.sort(inOrder)];
}

function inOrder(a: Placed, b: Placed): number {
  const difference = (a.position ?? Number.MAX_SAFE_INTEGER) - (b.position ?? Number.MAX_SAFE_INTEGER);
  return difference || a.name.localeCompare(b.name);
}

/** Returns the id of the drag-and-drop list for a level's groups or projects. */
export function listIdOf(kind: "groups" | "projects", parent: string | null): string {
  return `${kind === "groups" ? "F" : "P"}:${parent ?? "root"}`;
}

/** Returns the group that a list from `listIdOf` belongs to. Null for the top level. */
export function groupOfList(listId: string): string | null {
  const parent = listId.slice(listId.indexOf(":") + 1);
  return parent === "root" ? null : parent;
}

/**
 * Returns the path from the top level down to the group itself. Stops at a group that is missing or already in the
 * path.
 */
export function pathTo<G extends Placed>(id: string | null, groups: readonly G[]): G[] {
  const path: G[] = [];
  for (let next = id; next !== null; ) {
    const group = groups.find((other) => other.id === next);
    if (!group || path.includes(group)) break;
    path.unshift(group);
    next = groupOf(group);
  }
  return path;
}

/** Returns the ids of a group and of all groups below it. The group can't be moved into any of them. */
export function withSubgroups(id: string, groups: readonly Placed[]): Set<string> {
  const found = new Set([id]);
  // This loop also visits the items that it adds to the set.
  for (const parent of found) {
    for (const group of groups) if (groupOf(group) === parent) found.add(group.id);
  }
  return found;
}

/** Either the new order of a whole level, or the position of an item that comes from another level. */
export type Move = { order: string[] } | { position: number };

/**
 * Returns what to send to the server after a drop. The server refuses an order that contains items of another group. So
 * items that are only shown at the top level because their group is gone are left out. Dragging such an item moves it
 * to the top level for good.
 */
export function moveAfterDrop(
  level: readonly Placed[],
  target: string | null,
  drop: Pick<Drop, "id" | "before" | "after">,
): Move {
  const own = level.filter((item) => groupOf(item) === target).map(({ id }) => id);
  const order = orderAfterDrop(own, drop.id, drop);
  return own.includes(drop.id) ? { order } : { position: order.indexOf(drop.id) };
}

/** Returns the matches from all levels. The query must be trimmed and in lower case. */
export function searchAll<G extends Placed, P extends Placed & { repoPath: string }>(
  query: string,
  { groups, projects }: Level<G, P>,
): Level<G, P> {
  const matches = (text: string) => text.toLowerCase().includes(query);
  return {
    groups: groups.filter(({ name }) => matches(name)),
    projects: projects.filter(({ name, repoPath }) => matches(name) || matches(repoPath)),
  };
}

/** Returns a text such as "2 projects, 1 group match". */
export function matchCountText({ groups, projects }: Level): string {
  const counts = [counted(projects.length, "project")];
  if (groups.length > 0) counts.push(counted(groups.length, "group"));
  return `${counts.join(", ")} match`;
}

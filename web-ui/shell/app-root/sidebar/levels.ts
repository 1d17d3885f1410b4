import { counted } from "../../../kit/counted.js";
import { orderAfterDrop } from "../../../kit/drag/drag-order.js";
import type { Drop } from "../../../kit/drag/drag-store.js";

/** A group or a project, as far as its place is concerned. */
export interface Placed {
  id: string;
  name: string;
  position?: number;
  /** The group that a group is in. */
  parentId?: string | null;
  /** The group that a project is in. */
  parentFolderId?: string | null;
}

/** What stands in one group, or at the top level. */
export interface Level<G extends Placed = Placed, P extends Placed = Placed> {
  groups: G[];
  projects: P[];
}

/** The group that something is in by the server's records, whether that group exists or not. */
export function groupOf({ parentId, parentFolderId }: Placed): string | null {
  return parentId ?? parentFolderId ?? null;
}

/** The groups and projects of a level, in order. The top level's id is null. */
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

/** What names a group that is gone would stand nowhere: it follows the rest of the top level. */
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

/** The id of the list in which a level's groups or projects are dragged. */
export function listIdOf(kind: "groups" | "projects", parent: string | null): string {
  return `${kind === "groups" ? "F" : "P"}:${parent ?? "root"}`;
}

/** The group that such a list belongs to; ids hold no colon. */
export function groupOfList(listId: string): string | null {
  const parent = listId.slice(listId.indexOf(":") + 1);
  return parent === "root" ? null : parent;
}

/** From the top down to the group itself. Ends at a group that is gone or was met before. */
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

/** A group and everything below it: where it can't be moved to. */
export function withSubgroups(id: string, groups: readonly Placed[]): Set<string> {
  const found = new Set([id]);
  // A set also walks over what is added on the way.
  for (const parent of found) {
    for (const group of groups) if (groupOf(group) === parent) found.add(group.id);
  }
  return found;
}

/** Either the whole new order of a level, or a place for something that comes from another one. */
export type Move = { order: string[] } | { position: number };

/**
 * What a drop means for the server, which refuses an order with anything that it keeps elsewhere. So what only
 * stands at the top level because its own group is gone is left out, and moves there for good when it is dragged.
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

/** Matches from every level. The query is trimmed and in lower case. */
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

/** "2 projects, 1 group match". */
export function matchCountText({ groups, projects }: Level): string {
  const counts = [counted(projects.length, "project")];
  if (groups.length > 0) counts.push(counted(groups.length, "group"));
  return `${counts.join(", ")} match`;
}

import { isSameJson } from "../json.js";
import type { BlueprintBoard, BlueprintEdge, BlueprintNode } from "../records/blueprint.js";

type IsNode = (nodeId: string) => boolean;

/**
 * Merges two versions of a board: applies the changes between `began` and `mine` to `now`. If both sides changed the
 * same field, `mine` wins. A part that one side deleted stays if the other side changed it, connected something new to
 * it, or drew inside it. So nothing is ever refused and no drawing is lost.
 */
export function joinBoards(
  began: BlueprintBoard,
  mine: BlueprintBoard,
  now: BlueprintBoard,
  /** Whether somebody other than the user who made `mine` has drawn inside a node since `began`. */
  isDrawnInside: IsNode = () => false,
): BlueprintBoard {
  if (isSameJson(began, mine)) return now;
  const isUntouched = isSameJson(began, now);
  if (isUntouched && !began.nodes.some(({ id }) => isDrawnInside(id))) return mine;

  const nodes = joinParts<BlueprintNode>(began.nodes, mine.nodes, now.nodes, (node, before, side) => {
    if (!isSameJson(node, before)) return true;
    return (
      isNewlyConnected(node.id, began, side === "mine" ? mine : now) ||
      (side === "now" && isDrawnInside(node.id))
    );
  });
  const isThere = isNodeOf({ nodes });
  const isLeftBy = { mine: isNodeOf(now), now: isNodeOf(mine) };
  const edges = joinParts<BlueprintEdge>(
    began.edges,
    mine.edges,
    now.edges,
    // If a connection was only deleted together with a node, it comes back with that node.
    (edge, before, side) => !isSameJson(edge, before) || !endsOf(edge).every(isLeftBy[side]),
  );
  return { nodes, edges: edges.filter((edge) => endsOf(edge).every(isThere)) };
}

/**
 * Returns the merged parts: first those of `now` in their order, then those that only `mine` has. Leaves out what one
 * side has deleted, unless `isKept` returns true.
 */
function joinParts<Part extends { id: string }>(
  began: readonly Part[],
  mine: readonly Part[],
  now: readonly Part[],
  /** Whether to keep a part that the other side has deleted. */
  isKept: (part: Part, before: Part, side: "mine" | "now") => boolean,
): Part[] {
  const before = new Map(began.map((part) => [part.id, part]));
  const drawn = new Map(mine.map((part) => [part.id, part]));
  const stored = new Set(now.map(({ id }) => id));
  const left = now.flatMap((part) => {
    const [old, own] = [before.get(part.id), drawn.get(part.id)];
    if (!old) return part;
    if (own) return joinFields(old, own, part);
    return isKept(part, old, "now") ? part : [];
  });
  const added = mine.filter((part) => {
    const old = before.get(part.id);
    return !stored.has(part.id) && (!old || isKept(part, old, "mine"));
  });
  return [...left, ...added];
}

function joinFields<Part extends object>(began: Part, mine: Part, now: Part): Part {
  if (isSameJson(began, mine)) return now;
  const joined: Part = { ...now };
  for (const key of Object.keys({ ...began, ...mine }) as (keyof Part)[]) {
    if (isSameJson(began[key], mine[key])) continue;
    if (mine[key] === undefined) delete joined[key];
    else joined[key] = mine[key];
  }
  return joined;
}

function isNewlyConnected(nodeId: string, began: BlueprintBoard, board: BlueprintBoard): boolean {
  const known = new Set(began.edges.filter((edge) => endsOf(edge).includes(nodeId)).map(({ id }) => id));
  return board.edges.some((edge) => endsOf(edge).includes(nodeId) && !known.has(edge.id));
}

function isNodeOf({ nodes }: Pick<BlueprintBoard, "nodes">): IsNode {
  const ids = new Set(nodes.map(({ id }) => id));
  return (id) => ids.has(id);
}

function endsOf({ source, target }: BlueprintEdge): string[] {
  return [source.nodeId, target.nodeId];
}

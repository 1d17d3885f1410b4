import { ownValue } from "../../../common/json.js";
import type { Boards } from "../../../common/lab/board-tree.js";
import { MAX_COPY_NAME_CHARACTERS, MAX_NODES } from "../../../common/lab/limits.js";
import type { BlueprintBoard } from "../../../common/records/blueprint.js";

export class DuplicateNodeError extends Error {
  override name = "DuplicateNodeError";
}

/** How far the copy is moved, so that it doesn't hide the original. In canvas pixels. */
const COPY_DISTANCE = 24;

/** Copies a node and all boards inside it, but not its connections with other nodes. */
export function duplicateBlueprintNode(
  boards: Boards,
  boardKey: string,
  nodeId: string,
  newId: () => string,
): { boards: Record<string, BlueprintBoard>; newNodeId: string } {
  const board = ownValue(boards, boardKey);
  if (!board) throw new DuplicateNodeError(`No board "${boardKey}" in this blueprint`);
  const node = board.nodes.find(({ id }) => id === nodeId);
  if (!node) throw new DuplicateNodeError("That node is no longer on this board");
  if (board.nodes.length >= MAX_NODES) {
    throw new DuplicateNodeError(`This board is at its limit of ${MAX_NODES} nodes`);
  }

  const inner = boardsInside(boards, nodeId);
  const newNodeId = newId();
  const ids = new Map([[nodeId, newNodeId]]);
  for (const { nodes } of inner.values()) {
    for (const { id } of nodes) if (!ids.has(id)) ids.set(id, newId());
  }
  const copyOf = (id: string) => ids.get(id) ?? id;
  const copies = [...inner].map(([key, { nodes, edges }]): [string, BlueprintBoard] => [
    copyOf(key),
    {
      nodes: nodes.map((node) => ({ ...node, id: copyOf(node.id) })),
      edges: edges.map((edge) => ({
        ...edge,
        id: newId(),
        source: { ...edge.source, nodeId: copyOf(edge.source.nodeId) },
        target: { ...edge.target, nodeId: copyOf(edge.target.nodeId) },
      })),
    },
  ]);
  const copy = {
    ...node,
    id: newNodeId,
    name: nodeCopyName(node.name),
    x: node.x + COPY_DISTANCE,
    y: node.y + COPY_DISTANCE,
  };
  const changed = { ...board, nodes: [...board.nodes, copy] };
  return { boards: { ...boards, [boardKey]: changed, ...Object.fromEntries(copies) }, newNodeId };
}

/** Returns all boards inside a node, at any depth, outer ones first. */
function boardsInside(boards: Boards, nodeId: string): Map<string, BlueprintBoard> {
  const found = new Map<string, BlueprintBoard>();
  const waiting = new Set([nodeId]);
  // This loop also reaches the keys that it adds to the set.
  for (const key of waiting) {
    const board = ownValue(boards, key);
    if (!board) continue;
    found.set(key, board);
    for (const { id } of board.nodes) waiting.add(id);
  }
  return found;
}

/**
 * Returns the name for a copy of a node: "Gateway copy" for "Gateway", "Gateway copy 2" for "Gateway copy", and so on.
 */
export function nodeCopyName(name: string): string {
  const [, base = name, number] = /^(.+) copy(?: (\d+))?$/s.exec(name) ?? [];
  const suffix = base === name ? " copy" : ` copy ${BigInt(number ?? 1) + 1n}`;
  return base.slice(0, MAX_COPY_NAME_CHARACTERS - suffix.length) + suffix;
}

import { type Boards, isReachable } from "../../../common/lab/board-tree.js";
import { MAX_BOARDS, MAX_EDGES, MAX_NODES } from "../../../common/lab/limits.js";
import type { BlueprintBoard } from "../../../common/records/blueprint.js";

/** Refuses a board that must not be put under a key of these boards. */
export function assertBoardFits(boards: Boards, key: string, { nodes, edges }: BlueprintBoard): void {
  if (!isReachable(boards, key)) throw new Error(`Unreachable board key: ${key}`);
  if (nodes.length > MAX_NODES) throw new Error(`Board exceeds max nodes (${MAX_NODES} max)`);
  if (edges.length > MAX_EDGES) throw new Error(`Board exceeds max edges (${MAX_EDGES} max)`);
  const ids = new Set(nodes.map(({ id }) => id));
  const loose = edges.find(({ source, target }) => !ids.has(source.nodeId) || !ids.has(target.nodeId));
  if (loose) throw new Error(`Edge references a node not on this board: ${loose.id}`);
  const count = Object.keys(boards).length + (Object.hasOwn(boards, key) ? 0 : 1);
  if (count > MAX_BOARDS) throw new Error(`Design exceeds max boards (${MAX_BOARDS} max)`);
}

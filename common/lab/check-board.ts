/*
 * Checks a board against its blueprint's limits and stops at the first problem, which is returned
 * as a message or thrown as an error.
 */
import type { BlueprintBoard } from "../records/blueprint.js";
import { type Boards, isReachable } from "./board-tree.js";
import { MAX_BEND, MAX_BOARDS, MAX_EDGES, MAX_NODES } from "./limits.js";

export const NAMELESS = "A node needs a name.";
export const BENT_TOO_FAR = "A connection can't be bent any further.";

/** Explains why a board can't be stored under this key. Null if it can. */
export function boardProblem(boards: Boards, key: string, { nodes, edges }: BlueprintBoard): string | null {
  // Looks for the node in `boards`, not in the new board, so the board with that node must be
  // stored before the one inside it.
  if (!isReachable(boards, key)) return `Unreachable board key: ${key}`;
  if (nodes.length > MAX_NODES) return `Board exceeds max nodes (${MAX_NODES} max)`;
  if (edges.length > MAX_EDGES) return `Board exceeds max edges (${MAX_EDGES} max)`;
  const ids = new Set(nodes.map(({ id }) => id));
  const loose = edges.find(({ source, target }) => !ids.has(source.nodeId) || !ids.has(target.nodeId));
  if (loose) return `Edge references a node not on this board: ${loose.id}`;
  // Replacing a board doesn't raise the count: with MAX_BOARDS stored, a known key passes and a
  // new one fails.
  const count = Object.keys(boards).length + (Object.hasOwn(boards, key) ? 0 : 1);
  if (count > MAX_BOARDS) return `Design exceeds max boards (${MAX_BOARDS} max)`;
  if (nodes.some(({ name }) => name === "")) return NAMELESS;
  // Each direction counts alone, and exactly MAX_BEND still passes.
  const isFar = edges.some(({ bend }) => bend && Math.max(Math.abs(bend.dx), Math.abs(bend.dy)) > MAX_BEND);
  return isFar ? BENT_TOO_FAR : null;
}

export function assertBoardFits(boards: Boards, key: string, board: BlueprintBoard): void {
  const problem = boardProblem(boards, key, board);
  if (problem) throw new Error(problem);
}

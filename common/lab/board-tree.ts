import { ownValue } from "../json.js";
import type { BlueprintBoard } from "../records/blueprint.js";

/**
 * A blueprint's boards by key. The top board has the key "root". Any other board shows the inside of a node, and has
 * that node's id as its key. An id can be any word, even "constructor", so use `ownValue` to read a board.
 */
export type Boards = Readonly<Record<string, BlueprintBoard>>;

export const ROOT_BOARD = "root";

/** The keys of all boards that can be opened from a board, including its own. */
export function reachableBoards(boards: Boards, from = ROOT_BOARD): Set<string> {
  const reached = new Set([from]);
  // This loop also visits the keys that it adds.
  for (const key of reached) for (const inner of innerBoardsOf(boards, key)) reached.add(inner);
  return reached;
}

/** Whether a board is the top one, or belongs to a node of a board that can be opened. */
export function isReachable(boards: Boards, key: string): boolean {
  if (key === ROOT_BOARD) return true;
  const reached = reachableBoards(boards);
  return Object.entries(boards).some(
    ([parent, { nodes }]) => reached.has(parent) && nodes.some(({ id }) => id === key),
  );
}

/** Removes the boards of deleted nodes, and the boards inside those. */
export function pruneBoards(boards: Boards): Record<string, BlueprintBoard> {
  const reached = reachableBoards(boards);
  return Object.fromEntries(Object.entries(boards).filter(([key]) => reached.has(key)));
}

/** Returns the key of the board that contains the node whose inside this board shows. Null if there is none. */
export function parentBoardOf(boards: Boards, key: string): string | null {
  return Object.keys(boards).find((parent) => boards[parent]?.nodes.some(({ id }) => id === key)) ?? null;
}

/** The boards in reading order: each is followed by those inside it. */
export function boardOrder(boards: Boards): string[] {
  const order = new Set<string>();
  const waiting = [ROOT_BOARD];
  for (let key = waiting.pop(); key !== undefined; key = waiting.pop()) {
    if (order.has(key)) continue;
    order.add(key);
    waiting.push(...innerBoardsOf(boards, key).reverse());
  }
  return [...order];
}

function innerBoardsOf(boards: Boards, key: string): string[] {
  const nodes = ownValue(boards, key)?.nodes ?? [];
  return nodes.map(({ id }) => id).filter((id) => Object.hasOwn(boards, id));
}

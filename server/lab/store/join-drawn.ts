import { isSameJson, ownValue } from "../../../common/json.js";
import {
  type Boards,
  isReachable,
  parentBoardOf,
  pruneBoards,
  reachableBoards,
} from "../../../common/lab/board-tree.js";
import { assertBoardFits } from "../../../common/lab/check-board.js";
import { joinBoards } from "../../../common/lab/join-boards.js";
import { type BlueprintBoard, boardSnapshotSchema } from "../../../common/records/blueprint.js";
import { commitBoard } from "./history.js";
import type { StoredBlueprint } from "./stored-blueprint.js";

/** A board as the user has drawn it, and as it was when they started. */
export interface DrawnOn {
  began: BlueprintBoard;
  board: BlueprintBoard;
}

const EMPTY_BOARD: BlueprintBoard = { nodes: [], edges: [] };

/**
 * Applies what the user has drawn since they read the board, and keeps what others have changed in the meantime. Null
 * if the board already contains the user's changes, for example because an earlier response got lost.
 */
export function withDrawn(
  blueprint: StoredBlueprint,
  key: string,
  { began, board }: DrawnOn,
  at: string,
  isDrawnInside: (nodeId: string) => boolean,
): StoredBlueprint | null {
  const whole = isReachable(blueprint.boards, key) ? blueprint : restoreNodeOf(blueprint, key, at);
  const stored = ownValue(whole.boards, key);
  const joined = joinBoards(began, board, stored ?? began, isDrawnInside);
  if (whole === blueprint && isSameJson(joined, stored)) return null;
  const isStored = (id: string) => stored?.nodes.some((node) => node.id === id);
  const back = began.nodes.flatMap(({ id }) => (isStored(id) ? [] : id));
  return commitWithInner(whole, key, joined, boardsOfDeletedNodes(whole, key, back), at);
}

/**
 * Replaces a board in one step that can be undone. Adds the boards in `inner` first, so that undoing the step removes
 * them together with their nodes.
 */
function commitWithInner(
  blueprint: StoredBlueprint,
  key: string,
  board: BlueprintBoard,
  inner: Boards,
  at: string,
): StoredBlueprint {
  const { boards } = blueprint;
  const { [key]: _, ...others } = pruneBoards({ ...inner, ...boards, [key]: board });
  const withInner = { ...blueprint, boards: { ...others, ...boards } };
  assertBoardFits(withInner.boards, key, board);
  return commitBoard(withInner, key, board, at);
}

/**
 * Restores the deleted node that contains a board, with everything inside it, because a user is still drawing on that
 * board.
 */
function restoreNodeOf(blueprint: StoredBlueprint, key: string, at: string): StoredBlueprint {
  const { boards } = blueprint;
  for (const parent of reachableBoards(boards)) {
    for (const { board, pruned } of stepsOf(blueprint, parent)) {
      const before = { ...pruned, [parent]: board };
      const node = board.nodes.find(({ id }) => id === containingNode(before, parent, key));
      if (!node) continue;
      const now = ownValue(boards, parent) ?? EMPTY_BOARD;
      const isThere = (id: string) => id === node.id || now.nodes.some((other) => other.id === id);
      const edges = board.edges.filter(
        ({ source, target }) =>
          [source.nodeId, target.nodeId].includes(node.id) &&
          isThere(source.nodeId) &&
          isThere(target.nodeId),
      );
      const next = { nodes: [...now.nodes, node], edges: [...now.edges, ...edges] };
      return commitWithInner(blueprint, parent, next, pruned, at);
    }
  }
  throw new Error("The part that this board belongs to was deleted and can't be restored.");
}

/** Returns the node on the board `parent` that contains another board at any depth. Null if that board is elsewhere. */
function containingNode(boards: Boards, parent: string, key: string): string | null {
  let at = key;
  for (let steps = Object.keys(boards).length; steps > 0; steps -= 1) {
    const above = parentBoardOf(boards, at);
    if (above === parent) return at;
    if (above === null) return null;
    at = above;
  }
  return null;
}

/**
 * Finds the boards that were inside deleted nodes. They are needed because a deleted node comes back if the user has
 * changed it.
 */
function boardsOfDeletedNodes(blueprint: StoredBlueprint, key: string, ids: readonly string[]): Boards {
  const missing = new Set(ids.filter((id) => !Object.hasOwn(blueprint.boards, id)));
  let inner: Boards = {};
  for (const { board, pruned } of missing.size > 0 ? stepsOf(blueprint, key) : []) {
    const held = board.nodes.filter(({ id }) => missing.delete(id));
    if (held.length > 0) inner = { ...pruned, ...inner };
    if (missing.size === 0) break;
  }
  return inner;
}

/**
 * Returns a board's redo steps and then its undo steps, both with the latest first. The redo steps are needed because
 * they contain what an undo has removed.
 */
function* stepsOf({ undo, redo }: StoredBlueprint, key: string) {
  for (const step of [redo, undo].flatMap((history) => (ownValue(history, key) ?? []).toReversed())) {
    const { data } = boardSnapshotSchema.safeParse(step);
    if (data) yield data;
  }
}

import { ownValue } from "../../../common/json.js";
import { type Boards, pruneBoards } from "../../../common/lab/board-tree.js";
import { HISTORY_DEPTH } from "../../../common/lab/limits.js";
import {
  type BlueprintBoard,
  type BoardSnapshot,
  boardSnapshotSchema,
} from "../../../common/records/blueprint.js";
import type { StoredBlueprint, StoredHistory } from "./stored-blueprint.js";

/** Replaces or creates a board. Only replacing it is a step that can be undone. */
export function commitBoard(
  blueprint: StoredBlueprint,
  key: string,
  board: BlueprintBoard,
  at: string,
): StoredBlueprint {
  const boards = pruneBoards({ ...blueprint.boards, [key]: board });
  const step = stepBack(blueprint.boards, key, boards, at);
  const known = [...(ownValue(blueprint.undo, key) ?? []), ...redoStepsToKeep(blueprint, key)];
  const history = step && {
    undo: withStep({ ...blueprint.undo, [key]: known }, key, step),
    redo: { ...blueprint.redo, [key]: [] },
  };
  return withBoards({ ...blueprint, ...history }, boards);
}

/**
 * Returns the redo steps that a new change must not clear. If an undo has removed a node, only the redo step has the
 * boards that were inside the node, so it is kept as an undo step.
 */
function redoStepsToKeep({ redo }: StoredBlueprint, key: string) {
  return (ownValue(redo, key) ?? []).filter((step) => {
    const { pruned = {} } = boardSnapshotSchema.safeParse(step).data ?? {};
    return Object.values(pruned).some(({ nodes }) => nodes.length > 0);
  });
}

/** Goes one step back or forward. Null if there is none. */
export function stepHistory(
  blueprint: StoredBlueprint,
  key: string,
  direction: "undo" | "redo",
  at: string,
): StoredBlueprint | null {
  const steps = [...(ownValue(blueprint[direction], key) ?? [])];
  let snapshot: BoardSnapshot | undefined;
  // Skip damaged steps. Otherwise nobody could reach the steps before them.
  while (!snapshot && steps.length > 0) snapshot = boardSnapshotSchema.safeParse(steps.pop()).data;
  if (!snapshot) return null;

  const boards = pruneBoards({ ...blueprint.boards, ...snapshot.pruned, [key]: snapshot.board });
  const opposite = direction === "undo" ? "redo" : "undo";
  const step = stepBack(blueprint.boards, key, boards, at);
  const history = {
    [direction]: { ...blueprint[direction], [key]: steps },
    ...(step && { [opposite]: withStep(blueprint[opposite], key, step) }),
  };
  return withBoards({ ...blueprint, ...history }, boards);
}

/** Replaces all boards, and deletes the history of boards that no longer exist. */
export function withBoards(
  blueprint: StoredBlueprint,
  boards: Record<string, BlueprintBoard>,
): StoredBlueprint {
  const living = (history: StoredHistory) =>
    Object.fromEntries(Object.entries(history).filter(([key]) => Object.hasOwn(boards, key)));
  return { ...blueprint, boards, undo: living(blueprint.undo), redo: living(blueprint.redo) };
}

function stepBack(before: Boards, key: string, after: Boards, at: string): BoardSnapshot | null {
  const board = ownValue(before, key);
  if (!board) return null;
  const pruned = Object.entries(before).filter(([key]) => !Object.hasOwn(after, key));
  return { board, pruned: Object.fromEntries(pruned), at };
}

function withStep(history: StoredHistory, key: string, step: BoardSnapshot): StoredHistory {
  return { ...history, [key]: [...(ownValue(history, key) ?? []), step].slice(-HISTORY_DEPTH) };
}

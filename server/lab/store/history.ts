import { ownValue } from "../../../common/json.js";
import { type Boards, pruneBoards } from "../../../common/lab/board-tree.js";
import { HISTORY_DEPTH } from "../../../common/lab/limits.js";
import {
  type BlueprintBoard,
  type BoardSnapshot,
  boardSnapshotSchema,
} from "../../../common/records/blueprint.js";
import type { StoredBlueprint, StoredHistory } from "./stored-blueprint.js";

/** Puts a board in its place, as one step that can be undone. A new board has nothing to go back to. */
export function commitBoard(
  blueprint: StoredBlueprint,
  key: string,
  board: BlueprintBoard,
  at: string,
): StoredBlueprint {
  const boards = pruneBoards({ ...blueprint.boards, [key]: board });
  const step = stepBack(blueprint.boards, key, boards, at);
  const known = [...(ownValue(blueprint.undo, key) ?? []), ...drawnInside(blueprint, key)];
  const history = step && {
    undo: withStep({ ...blueprint.undo, [key]: known }, key, step),
    redo: { ...blueprint.redo, [key]: [] },
  };
  return withBoards({ ...blueprint, ...history }, boards);
}

/**
 * A change ends what could be done again. But when an undo has taken away a part, that alone holds what was drawn inside:
 * from then on it can be undone to.
 */
function drawnInside({ redo }: StoredBlueprint, key: string) {
  return (ownValue(redo, key) ?? []).filter((step) => {
    const { pruned = {} } = boardSnapshotSchema.safeParse(step).data ?? {};
    return Object.values(pruned).some(({ nodes }) => nodes.length > 0);
  });
}

/** Goes one step back, or forth again; null when there is none. */
export function stepHistory(
  blueprint: StoredBlueprint,
  key: string,
  direction: "undo" | "redo",
  at: string,
): StoredBlueprint | null {
  const steps = [...(ownValue(blueprint[direction], key) ?? [])];
  let snapshot: BoardSnapshot | undefined;
  // A damaged step is passed over, or it would keep all earlier ones out of reach.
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

/** Boards that are gone keep no history. */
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

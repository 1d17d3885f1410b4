import { isSameJson, ownValue } from "../../../common/json.js";
import { type Boards, isReachable, reachableBoards } from "../../../common/lab/board-tree.js";
import { boardProblem } from "../../../common/lab/check-board.js";
import { joinBoards } from "../../../common/lab/join-boards.js";
import type { Blueprint, BlueprintBoard } from "../../../common/records/blueprint.js";

export const EMPTY_BOARD: BlueprintBoard = { nodes: [], edges: [] };

/** A board that is open, or that has unsaved edits. */
export interface BoardDraft {
  /** The board as the user sees it. */
  board: BlueprintBoard;
  isOpen: boolean;
  isUnsaved: boolean;
  /** Why the server would refuse the board as it is. Null if it wouldn't. */
  refusal: string | null;
  /**
   * The record that the edits are based on. When the board is saved, the server only applies its difference from the
   * board in this record.
   */
  began: Blueprint;
  /**
   * The board that was sent to be saved, while there is no response. The same board is sent again until the server
   * responds.
   */
  sent: BlueprintBoard | null;
}

export function draftOf(record: Blueprint, key: string): BoardDraft {
  const board = ownValue(record.boards, key) ?? EMPTY_BOARD;
  return { board, began: record, isOpen: false, isUnsaved: false, refusal: null, sent: null };
}

/** Returns the server's version that the draft is based on. */
export function baseOf({ began }: BoardDraft, key: string): BlueprintBoard {
  return ownValue(began.boards, key) ?? EMPTY_BOARD;
}

/**
 * Merges the changes of others into the draft. During a save this has to wait, because we don't know yet whether the
 * record contains the saved board.
 */
export function followRecord(draft: BoardDraft, record: Blueprint, key: string): BoardDraft {
  if (draft.sent || record.updatedAt <= draft.began.updatedAt) return draft;
  // If a colleague has deleted the part that this board belongs to, keep the unsaved edits. The next save restores the
  // part.
  const isOrphaned = isReachable(draft.began.boards, key) && !isReachable(record.boards, key);
  if (isOrphaned && draft.isUnsaved) return draft;
  return joinedWith(draft, baseOf(draft, key), record, key);
}

/** Ends a successful save. `record` is the server's response, and contains the saved board. */
export function settleSaved(draft: BoardDraft, record: Blueprint, key: string): BoardDraft {
  return joinedWith({ ...draft, sent: null }, draft.sent ?? draft.board, record, key);
}

function joinedWith(draft: BoardDraft, from: BlueprintBoard, record: Blueprint, key: string): BoardDraft {
  const stored = ownValue(record.boards, key) ?? EMPTY_BOARD;
  const isDrawnInside = (nodeId: string) => isChangedBelow(draft.began.boards, record.boards, nodeId);
  const board = draft.isUnsaved ? joinBoards(from, draft.board, stored, isDrawnInside) : stored;
  const isUnsaved = !isSameJson(board, stored);
  // Check the board's limits again, because what others have added or removed counts too.
  const refusal =
    boardProblem(record.boards, key, board) ?? (isSameJson(board, draft.board) ? draft.refusal : null);
  return { ...draft, board, began: record, isUnsaved, refusal: isUnsaved ? refusal : null };
}

/**
 * Adds a board that this window has just saved to the record of another draft. Otherwise the user couldn't delete the
 * part that contains the board, because it would count as somebody else's work.
 */
export function withOwnSave(draft: BoardDraft, key: string, saved: string, record: Blueprint): BoardDraft {
  const stored = ownValue(record.boards, saved);
  if (!stored) return draft;
  const boards = { ...draft.began.boards, [saved]: stored };
  // If others have deleted the part that this board belongs to, keep the old record. Saving this board then restores
  // the part.
  if (isReachable(draft.began.boards, key) && !isReachable(boards, key)) return draft;
  return { ...draft, began: { ...draft.began, boards } };
}

function isChangedBelow(before: Boards, now: Boards, nodeId: string): boolean {
  if (!Object.hasOwn(now, nodeId)) return false;
  return [...reachableBoards(now, nodeId)].some(
    (key) => !isSameJson(ownValue(before, key), ownValue(now, key)),
  );
}

/** Returns the record as it will be once everything is saved. */
export function withUnsaved(record: Blueprint, drafts: ReadonlyMap<string, BoardDraft>): Blueprint {
  const unsaved = [...drafts].filter(([, { isUnsaved }]) => isUnsaved);
  if (unsaved.length === 0) return record;
  const boards = Object.fromEntries(unsaved.map(([key, { board }]) => [key, board]));
  return { ...record, boards: { ...record.boards, ...boards } };
}

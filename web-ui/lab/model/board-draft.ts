import { isSameJson, ownValue } from "../../../common/json.js";
import { type Boards, isReachable, reachableBoards } from "../../../common/lab/board-tree.js";
import { boardProblem } from "../../../common/lab/check-board.js";
import { joinBoards } from "../../../common/lab/join-boards.js";
import type { Blueprint, BlueprintBoard } from "../../../common/records/blueprint.js";

export const EMPTY_BOARD: BlueprintBoard = { nodes: [], edges: [] };

/** A board that is open, or that the server doesn't have yet as the user drew it. */
export interface BoardDraft {
  /** As the user sees it. */
  board: BlueprintBoard;
  isOpen: boolean;
  isUnsaved: boolean;
  /** Why the server would refuse it again as it is. */
  refusal: string | null;
  /** The record that it was made from. What is saved is the difference to the board in there. */
  began: Blueprint;
  /** What went out without an answer so far. Until there is one, the very same goes out again. */
  sent: BlueprintBoard | null;
}

export function draftOf(record: Blueprint, key: string): BoardDraft {
  const board = ownValue(record.boards, key) ?? EMPTY_BOARD;
  return { board, began: record, isOpen: false, isUnsaved: false, refusal: null, sent: null };
}

/** As the server last had it. */
export function baseOf({ began }: BoardDraft, key: string): BlueprintBoard {
  return ownValue(began.boards, key) ?? EMPTY_BOARD;
}

/** Takes in what others have done. While a save is under way, that waits: nobody knows yet whether it holds the save. */
export function followRecord(draft: BoardDraft, record: Blueprint, key: string): BoardDraft {
  if (draft.sent || record.updatedAt <= draft.began.updatedAt) return draft;
  // Somebody has deleted the part that it belongs to. With the next save it comes back as it was.
  const isCutOff = isReachable(draft.began.boards, key) && !isReachable(record.boards, key);
  if (isCutOff && draft.isUnsaved) return draft;
  return joinedWith(draft, baseOf(draft, key), record, key);
}

/** The server has stored what was sent, and answered with the record that holds it. */
export function settleSaved(draft: BoardDraft, record: Blueprint, key: string): BoardDraft {
  return joinedWith({ ...draft, sent: null }, draft.sent ?? draft.board, record, key);
}

function joinedWith(draft: BoardDraft, from: BlueprintBoard, record: Blueprint, key: string): BoardDraft {
  const stored = ownValue(record.boards, key) ?? EMPTY_BOARD;
  const isDrawnInside = (nodeId: string) => isChangedBelow(draft.began.boards, record.boards, nodeId);
  const board = draft.isUnsaved ? joinBoards(from, draft.board, stored, isDrawnInside) : stored;
  const isUnsaved = !isSameJson(board, stored);
  // It may be too much only together with what others have drawn, and fit again once they take something away.
  const refusal =
    boardProblem(record.boards, key, board) ?? (isSameJson(board, draft.board) ? draft.refusal : null);
  return { ...draft, board, began: record, isUnsaved, refusal: isUnsaved ? refusal : null };
}

/** This window's own drawing inside a part, which has just been saved, doesn't keep it from deleting the part. */
export function knowingOwn(draft: BoardDraft, key: string, saved: string, record: Blueprint): BoardDraft {
  const stored = ownValue(record.boards, saved);
  if (!stored) return draft;
  const boards = { ...draft.began.boards, [saved]: stored };
  // Others may have deleted the part that this board belongs to, which comes back with what is drawn here.
  if (isReachable(draft.began.boards, key) && !isReachable(boards, key)) return draft;
  return { ...draft, began: { ...draft.began, boards } };
}

function isChangedBelow(before: Boards, now: Boards, nodeId: string): boolean {
  if (!Object.hasOwn(now, nodeId)) return false;
  return [...reachableBoards(now, nodeId)].some(
    (key) => !isSameJson(ownValue(before, key), ownValue(now, key)),
  );
}

/** The record as it will be once everything is saved. */
export function withUnsaved(record: Blueprint, drafts: ReadonlyMap<string, BoardDraft>): Blueprint {
  const unsaved = [...drafts].filter(([, { isUnsaved }]) => isUnsaved);
  if (unsaved.length === 0) return record;
  const boards = Object.fromEntries(unsaved.map(([key, { board }]) => [key, board]));
  return { ...record, boards: { ...record.boards, ...boards } };
}

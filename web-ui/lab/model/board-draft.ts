import { replaceEqualDeep } from "@tanstack/react-query";
import { ownValue } from "../../../common/json.js";
import type { Blueprint, BlueprintBoard } from "../../../common/records/blueprint.js";

export const EMPTY_BOARD: BlueprintBoard = { nodes: [], edges: [] };

/** A board that is open, or that the server doesn't have yet as the user drew it. */
export interface BoardDraft {
  /** As the user sees it. */
  board: BlueprintBoard;
  isOpen: boolean;
  isUnsaved: boolean;
  /** The server would refuse it again as it is. */
  isRefused: boolean;
  /** As this page last got or saved it. A board that was never stored has none. */
  base: BlueprintBoard | undefined;
  /** Of the newest record that held it so: with this stamp a save overwrites nobody else's work. */
  stamp: string;
  /** What went out without an answer so far. It may have arrived all the same. */
  sent: readonly BlueprintBoard[];
}

export function draftOf(record: Blueprint, key: string): BoardDraft {
  const base = ownValue(record.boards, key);
  return {
    board: base ?? EMPTY_BOARD,
    base,
    stamp: record.updatedAt,
    sent: [],
    isOpen: false,
    isUnsaved: false,
    isRefused: false,
  };
}

/**
 * A newer record renews the stamp of a board that it holds as this page knows it. Of a board that somebody else has
 * changed the old stamp stays, and with it the next save is refused.
 */
export function followRecord(draft: BoardDraft, record: Blueprint, key: string): BoardDraft {
  if (record.updatedAt <= draft.stamp) return draft;
  const stored = ownValue(record.boards, key);
  const stamp = record.updatedAt;
  if (isSame(stored, draft.base)) return { ...draft, stamp };
  if (!stored || !draft.sent.some((board) => isSame(board, stored))) return draft;
  return { ...draft, base: stored, stamp, isUnsaved: draft.isUnsaved && !isSame(draft.board, stored) };
}

/** The server has stored a board, and answered with the record that holds it. */
export function settleSaved(
  draft: BoardDraft,
  saved: BlueprintBoard,
  record: Blueprint,
  key: string,
): BoardDraft {
  const isNews = record.updatedAt > draft.stamp;
  return {
    ...draft,
    ...(isNews && { base: ownValue(record.boards, key), stamp: record.updatedAt }),
    sent: [],
    isUnsaved: draft.isUnsaved && draft.board !== saved,
  };
}

/** The record as it will be once everything is saved. */
export function withUnsaved(record: Blueprint, drafts: ReadonlyMap<string, BoardDraft>): Blueprint {
  const unsaved = [...drafts].filter(([, { isUnsaved }]) => isUnsaved);
  if (unsaved.length === 0) return record;
  const boards = Object.fromEntries(unsaved.map(([key, { board }]) => [key, board]));
  return { ...record, boards: { ...record.boards, ...boards } };
}

/** Fields without a value don't travel, and count for nothing. */
function isSame(one: BlueprintBoard | undefined, other: BlueprintBoard | undefined): boolean {
  if (one === other) return true;
  if (!one || !other) return false;
  const known = asSent(one);
  return replaceEqualDeep(known, asSent(other)) === known;
}

function asSent(board: BlueprintBoard): unknown {
  return JSON.parse(JSON.stringify(board));
}

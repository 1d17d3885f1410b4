import { useEffect, useRef, useState } from "react";
import { parentBoardOf, ROOT_BOARD } from "../../../common/lab/board-tree.js";
import type { Blueprint } from "../../../common/records/blueprint.js";
import { showToast } from "../../kit/toast-store.js";
import { boardName } from "../model/board-path.js";
import type { OpenBlueprint } from "../model/open-blueprint.js";

/**
 * Returns the board that the user has open. If another window deletes the part that the board belongs to, returns the
 * top board instead. A board with unsaved edits stays open, because saving them restores the part.
 */
export function useOpenBoard(lab: OpenBlueprint, blueprint: Blueprint | undefined) {
  const [wanted, open] = useState(ROOT_BOARD);
  const name = useRef("");
  const isThere = wanted === ROOT_BOARD || !blueprint || parentBoardOf(blueprint.boards, wanted) !== null;
  const isGone = !isThere && !lab.isUnsaved(wanted);
  useEffect(() => {
    if (blueprint && isThere) name.current = boardName(blueprint.boards, wanted);
    if (!isGone) return;
    showToast(`"${name.current}" was deleted elsewhere. Undo or Redo on the board above brings it back.`);
    open(ROOT_BOARD);
  }, [blueprint, wanted, isThere, isGone]);
  return { boardKey: isGone ? ROOT_BOARD : wanted, openBoard: open };
}

import type { Column } from "../../../common/records/board.js";

/**
 * Merges the columns of two boards in the order of the first. A column that only the second board has is put after the
 * column that it follows on that board.
 */
export function mergeColumns(first: readonly Column[], second: readonly Column[]): Column[] {
  const merged = inOrder(first);
  let nextPosition = 0;
  for (const column of inOrder(second)) {
    const known = merged.findIndex(({ id }) => id === column.id);
    if (known === -1) merged.splice(nextPosition, 0, column);
    nextPosition = (known === -1 ? nextPosition : known) + 1;
  }
  return merged.map((column, position) => ({ ...column, position }));
}

function inOrder(columns: readonly Column[]): Column[] {
  return [...columns].sort((a, b) => a.position - b.position);
}

import { useCallback, useState } from "react";

/**
 * Moves the focus to the first field of a row that was just added. The row is above the button that added it, so the
 * Tab key wouldn't lead there.
 */
export function useAddedRow<Row>() {
  const [added, setAdded] = useState<Row | null>(null);
  const takeFocus = useCallback((field: HTMLInputElement | null) => field?.focus(), []);
  return { setAdded, fieldRef: (row: Row) => (row === added ? takeFocus : undefined) };
}

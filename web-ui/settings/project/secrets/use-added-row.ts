import { useCallback, useState } from "react";

/**
 * Moves the focus to the first field of the row that was passed to `setAdded`. The row is above the button that added
 * it, so the Tab key wouldn't lead there.
 */
export function useAddedRow<Row>() {
  const [added, setAdded] = useState<Row | null>(null);
  const takeFocus = useCallback((field: HTMLInputElement | null) => field?.focus(), []);
  return { setAdded, fieldRef: (row: Row) => (row === added ? takeFocus : undefined) };
}

import { useCallback, useState } from "react";

/** The row that was added last. Its first field takes the focus, since it stands before the button that added it. */
export function useAddedRow<Row>() {
  const [added, setAdded] = useState<Row | null>(null);
  const takeFocus = useCallback((field: HTMLInputElement | null) => field?.focus(), []);
  return { setAdded, fieldRef: (row: Row) => (row === added ? takeFocus : undefined) };
}

import { useState } from "react";

interface CursorPages<Filter> {
  filter: Filter;
  /** What to request for the current page: the filter, and the cursor at which the previous page ended. */
  input: Filter & { after?: string };
  /** Changes the filter and returns to the first page. */
  change(part: Partial<Filter>): void;
  /** The page's index. 0 for the first page. */
  page: number;
  goNext(cursor: string): void;
  goBack(): void;
}

/**
 * Returns the current page of a list, and functions that turn the pages. Each page starts at the cursor of the previous
 * one.
 */
export function useCursorPages<Filter extends object>(first: Filter): CursorPages<Filter> {
  const [{ filter, cursors }, set] = useState<{ filter: Filter; cursors: string[] }>({
    filter: first,
    cursors: [],
  });
  const after = cursors.at(-1);
  return {
    filter,
    input: after === undefined ? filter : { ...filter, after },
    change: (part) => set((last) => ({ filter: { ...last.filter, ...part }, cursors: [] })),
    page: cursors.length,
    goNext: (cursor) => set((last) => ({ ...last, cursors: [...last.cursors, cursor] })),
    goBack: () => set((last) => ({ ...last, cursors: last.cursors.slice(0, -1) })),
  };
}

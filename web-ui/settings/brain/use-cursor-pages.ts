import { useState } from "react";

interface CursorPages<Filter> {
  filter: Filter;
  /** The filter, and where the page before ended. */
  input: Filter & { after?: string };
  /** Back to the first page. */
  change(part: Partial<Filter>): void;
  /** 0 for the first. */
  page: number;
  goNext(cursor: string): void;
  goBack(): void;
}

/** Goes through a list whose pages are known by where the last one ended. */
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

import { useDeferredValue, useEffect, useState } from "react";

/** Asks the board to search for a text. Each `n` is a new request, even with the same text. */
export interface BoardSearchRequest {
  slug: string;
  query: string;
  n: number;
}

/**
 * The search text of the visible board. If the user switches to another project, its board continues with this text.
 */
let shown = "";

export function useBoardSearch(request: BoardSearchRequest | null) {
  const [search, setSearch] = useState(() => request?.query ?? shown);
  const [handled, setHandled] = useState(request?.n);
  if (request && request.n !== handled) {
    setHandled(request.n);
    setSearch(request.query);
  }
  useEffect(() => {
    shown = search;
    return () => {
      shown = "";
    };
  }, [search]);
  return {
    search,
    setSearch,
    /** The text by which the cards are filtered. It may lag behind what the user types. */
    searched: useDeferredValue(search),
  };
}

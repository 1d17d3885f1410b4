import { useDeferredValue, useEffect, useState } from "react";

/** Asks the board to search once. Each `n` is a new request, also for the same text. */
export interface BoardSearchRequest {
  slug: string;
  query: string;
  n: number;
}

/** Of the board on screen. One that takes its place for another project goes on with it. */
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
    /** What the cards are searched for: they may lag behind the keys. */
    searched: useDeferredValue(search),
  };
}

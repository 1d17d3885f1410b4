import { useEffect, useLayoutEffect, useMemo } from "react";
import { useReadFailure } from "../kit/read-failure.js";
import { rpc } from "../kit/rpc.js";
import type { CardEdits, CardRecord } from "../shell/cards/card-edits.js";
import { editsOf } from "../shell/cards/open-edits.js";
import { useKeptState } from "../shell/kept-state.js";

const POLL_MS = 5000;

export interface EditedCard {
  /** Includes choices that aren't saved yet. Undefined until the card is loaded. Null if the board has no such card. */
  card: CardRecord | null | undefined;
  /** Changes the card. For texts, use `useCardText`. */
  edits: CardEdits;
  failure: string | null;
}

/**
 * Returns the card with the user's latest choices, even if they aren't saved yet, and the functions that change it. For
 * texts that aren't saved yet, use `useCardText`.
 */
export function useCard(slug: string, cardId: string): EditedCard {
  const query = rpc.board.getCard.useQuery({ slug, cardId }, { refetchInterval: POLL_MS });
  const { data } = query;
  const edits = editsOf(slug, cardId);
  const choices = useKeptState(edits, (state) => state.choices);
  useLayoutEffect(() => {
    if (data) edits.take(data);
  }, [edits, data]);
  useEffect(() => edits.open(), [edits]);
  const card = useMemo(() => data && { ...data, ...choices }, [data, choices]);
  return { card, edits, failure: useReadFailure(query) };
}

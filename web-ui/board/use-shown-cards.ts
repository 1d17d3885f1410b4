import { useMemo } from "react";
import { cardMatchesOwnerFilter } from "../shell/card-owner.js";
import type { ListedCard } from "../shell/cards/types.js";
import { findCards } from "./board-rules.js";
import type { BoardOwners } from "./toolbar/use-owner-filter.js";

const NO_CARDS: readonly ListedCard[] = [];

/** Returns the cards of the selected owner that match the search, including those in the trash. */
export function useShownCards(
  cards: readonly ListedCard[] = NO_CARDS,
  { effective, me, nameOf }: BoardOwners,
  search: string,
): readonly ListedCard[] {
  const owned = useMemo(
    () =>
      effective.kind === "everyone"
        ? cards
        : cards.filter((card) => cardMatchesOwnerFilter(card, effective, me, nameOf)),
    [cards, effective, me, nameOf],
  );
  return useMemo(() => findCards(owned, search), [owned, search]);
}

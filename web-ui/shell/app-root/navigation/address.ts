import { studioDesignFromHash, studioDesignHash } from "../../window-events.js";
import type { CardRequest, Navigation } from "./navigation.js";

const CARD_PARAMETER = "openCard";

/** Reads what a link asks for: a card as `<project>/<card id>`, or a design of the studio. */
export function readAddress({ search, hash }: Pick<Location, "search" | "hash">): {
  cardRequest: CardRequest | null;
  design: string | null;
} {
  const [slug, cardId] = new URLSearchParams(search).get(CARD_PARAMETER)?.split("/") ?? [];
  return {
    cardRequest: slug && cardId ? { slug, cardId, search: false } : null,
    design: studioDesignFromHash(hash),
  };
}

/**
 * Returns the address for the current screen. A link to a card is removed after its first use, a link to a design stays
 * while the design shows.
 */
export function addressOf(
  { mode, design }: Pick<Navigation, "mode" | "design">,
  { pathname, search }: Pick<Location, "pathname" | "search">,
): string {
  const query = new URLSearchParams(search);
  // Rebuilds the query only if the card's link is removed, so that the spelling of other parameters doesn't change.
  const isLinked = query.has(CARD_PARAMETER);
  query.delete(CARD_PARAMETER);
  const rest = isLinked ? query.toString() && `?${query}` : search;
  return pathname + rest + (mode === "studio" && design !== null ? studioDesignHash(design) : "");
}

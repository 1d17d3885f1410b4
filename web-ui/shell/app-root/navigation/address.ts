import { studioDesignFromHash, studioDesignHash } from "../../window-events.js";
import type { CardRequest, Navigation } from "./navigation.js";

const CARD_PARAMETER = "openCard";

/** What a link asks for: a card as "<project>/<card id>", or a design of the studio. */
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

/** The address that belongs to a place: a card link counts once, a design stays linked while it shows. */
export function addressOf(
  { mode, design }: Pick<Navigation, "mode" | "design">,
  { pathname, search }: Pick<Location, "pathname" | "search">,
): string {
  const query = new URLSearchParams(search);
  // Written anew only when something goes, so that nobody's spelling changes.
  const isLinked = query.has(CARD_PARAMETER);
  query.delete(CARD_PARAMETER);
  const rest = isLinked ? query.toString() && `?${query}` : search;
  return pathname + rest + (mode === "studio" && design !== null ? studioDesignHash(design) : "");
}

import type { CoworkerLinks } from "../records/cowork.js";

export interface LinkedCard {
  slug: string;
  cardId: string;
}

/** The card that does an item's work. Null if there is none. */
export function linkedCard(links: CoworkerLinks | undefined): LinkedCard | null {
  const { boardProjectSlug: slug, boardCardId: cardId } = links ?? {};
  return slug && cardId ? { slug, cardId } : null;
}

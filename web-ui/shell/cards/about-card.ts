import { findListedCard } from "./card-lists.js";

/** Adds the card's title to a notice, because the user may read it on another screen. */
export const aboutCard = (slug: string, cardId: string) => ({ about: findListedCard(slug, cardId)?.title });

import { findListedCard } from "./card-lists.js";

/**
 * Returns the option that adds the card's title to a notice, because the user may read the notice on another screen.
 */
export const aboutCard = (slug: string, cardId: string) => ({ about: findListedCard(slug, cardId)?.title });

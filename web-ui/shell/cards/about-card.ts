import { findListedCard } from "./card-lists.js";

/** For a notice about a card: it is read on other screens, too. */
export const aboutCard = (slug: string, cardId: string) => ({ about: findListedCard(slug, cardId)?.title });

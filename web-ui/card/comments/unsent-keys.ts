import type { CardSectionProps } from "../card-props.js";

/** Returns the key that a card's unsent comment is stored under. */
export const unsentCommentKey = ({ slug, cardId }: CardSectionProps) => `comment ${slug} ${cardId}`;

/** Returns how the keys begin that unsent replies to a client's comments are stored under. */
export const unsentRepliesPrefix = ({ slug, cardId }: CardSectionProps) => `review reply ${slug} ${cardId} `;

import type { CardSectionProps } from "../card-props.js";

/** Returns the key that a card's unsent comment is stored under. */
export const unsentCommentKey = ({ slug, cardId }: CardSectionProps) => `comment ${slug} ${cardId}`;

/** Returns the beginning of the keys that a card's unsent replies to clients are stored under. */
export const unsentRepliesPrefix = ({ slug, cardId }: CardSectionProps) => `review reply ${slug} ${cardId} `;

import type { Card } from "../../../common/records/board.js";

/**
 * A card as procedures return it. The records also allow fields that this version doesn't know. In the types of the
 * page's calls, that would hide all optional fields.
 */
export type CardView = {
  readonly [Field in keyof Card as string extends Field ? never : Field]: Card[Field];
};

/** A card as lists show it: without the texts that only its own screen needs. */
export type ListedCard = Omit<CardView, "notes" | "originalPrompt">;

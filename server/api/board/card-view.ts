import type { Card } from "../../../common/records/board.js";

/**
 * A card as procedures return it. Unlike the type of the stored records, this one allows no unknown fields, because
 * they would hide all optional fields in the types of the page's calls.
 */
export type CardView = {
  readonly [Field in keyof Card as string extends Field ? never : Field]: Card[Field];
};

/** A card as lists show it: without the texts that only its own screen needs. */
export type ListedCard = Omit<CardView, "notes" | "originalPrompt">;

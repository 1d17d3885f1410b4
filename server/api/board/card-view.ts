import type { Card } from "../../../common/records/board.js";

/**
 * A card as procedures answer it. Records also allow fields that this version doesn't know; in the types of the
 * page's calls that would hide all the optional ones.
 */
export type CardView = {
  readonly [Field in keyof Card as string extends Field ? never : Field]: Card[Field];
};

/** A card as lists show it: without the texts that only its own screen needs. */
export type ListedCard = Omit<CardView, "notes" | "originalPrompt">;

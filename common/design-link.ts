import { isObject, parseJson } from "./json.js";
import type { Card } from "./records/board.js";

/** The design, and its version, that a feedback card revises. */
export interface DesignLink {
  designCardId: string;
  version: number;
}

/** Kept in the card's notes, which begin with JSON for such cards. */
export function cardDesignLink(card: Pick<Card, "notes">): DesignLink | null {
  const { designCardId, version } = Object(notesData(card.notes).designLink);
  if (typeof designCardId !== "string") return null;
  return { designCardId, version: typeof version === "number" ? version : 0 };
}

/** The upload that a design is to follow. */
export function cardExampleUploadId(card: Pick<Card, "notes" | "dnaExampleUploadId">): string | null {
  const { dnaExampleUploadId: noted } = notesData(card.notes);
  return card.dnaExampleUploadId?.trim() || (typeof noted === "string" && noted.trim()) || null;
}

const BLANK_LINE = /\n[^\S\n]*\n/;

/**
 * What programs have noted in a card, as JSON before the first blank line: people and agents write on behind it.
 * Empty for notes that begin otherwise.
 */
export function notesData(notes: string | null | undefined): Record<string, unknown> {
  const [data = ""] = (notes ?? "").trimStart().split(BLANK_LINE, 1);
  return Object(parseJson(data));
}

/** Notes as the text of `notesData`, which only programs change and which counts as a whole, and all behind it. */
export function splitNotes(notes: string): { data: string; words: string } {
  const [data = ""] = notes.split(BLANK_LINE, 1);
  return isObject(parseJson(data)) ? { data, words: notes.slice(data.length) } : { data: "", words: notes };
}

import { isObject, parseJson } from "./json.js";
import type { Card } from "./records/board.js";

/** The design that a feedback card revises, and its version. */
export interface DesignLink {
  designCardId: string;
  version: number;
}

/** Reads the link from a feedback card's notes, which start with JSON. Null for any other card. */
export function cardDesignLink(card: Pick<Card, "notes">): DesignLink | null {
  const { designCardId, version } = Object(notesData(card.notes).designLink);
  if (typeof designCardId !== "string") return null;
  return { designCardId, version: typeof version === "number" ? version : 0 };
}

/** Returns the id of the uploaded example that the card's design should follow. Null if there is none. */
export function cardExampleUploadId(card: Pick<Card, "notes" | "dnaExampleUploadId">): string | null {
  const { dnaExampleUploadId: noted } = notesData(card.notes);
  return card.dnaExampleUploadId?.trim() || (typeof noted === "string" && noted.trim()) || null;
}

const BLANK_LINE = /\n[^\S\n]*\n/;

/**
 * Reads what programs have stored in a card's notes: JSON before the first blank line. People and agents write below
 * it. Empty if the notes don't start with JSON.
 */
export function notesData(notes: string | null | undefined): Record<string, unknown> {
  const [data = ""] = (notes ?? "").trimStart().split(BLANK_LINE, 1);
  return Object(parseJson(data));
}

/** Splits notes into the JSON that `notesData` reads, which only programs change, and everything after it. */
export function splitNotes(notes: string): { data: string; words: string } {
  const [data = ""] = notes.split(BLANK_LINE, 1);
  return isObject(parseJson(data)) ? { data, words: notes.slice(data.length) } : { data: "", words: notes };
}

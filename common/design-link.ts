import type { Card } from "./records/board.js";

/** The design, and its version, that a feedback card revises. */
export interface DesignLink {
  designCardId: string;
  version: number;
}

/** Kept in the card's notes, which are JSON for such cards. */
export function cardDesignLink(card: Pick<Card, "notes">): DesignLink | null {
  const { designCardId, version } = Object(notesOf(card).designLink);
  if (typeof designCardId !== "string") return null;
  return { designCardId, version: typeof version === "number" ? version : 0 };
}

/** The upload that a design is to follow. */
export function cardExampleUploadId(card: Pick<Card, "notes" | "dnaExampleUploadId">): string | null {
  const { dnaExampleUploadId: noted } = notesOf(card);
  return card.dnaExampleUploadId?.trim() || (typeof noted === "string" && noted.trim()) || null;
}

function notesOf({ notes }: Pick<Card, "notes">): Record<string, unknown> {
  try {
    return Object(JSON.parse(notes ?? "null"));
  } catch {
    return {};
  }
}

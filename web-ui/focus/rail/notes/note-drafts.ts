import type { FocusChecklistItem, FocusNote } from "../../../../common/records/focus-session.js";
import { DraftKind } from "../../../kit/forms/drafts.js";

/** Unsaved notes, named by session and note. */
export const noteDrafts = new DraftKind<Pick<FocusNote, "title" | "text">>("focus-note");
/** Unsaved checklist items, named by session and item. */
export const itemDrafts = new DraftKind<Pick<FocusChecklistItem, "text">>("focus-item");

export function hasNoteDraft(sessionId: string): boolean {
  const isOwn = (_: object, object: string) => object.startsWith(`${sessionId} `);
  return [noteDrafts, itemDrafts].some((drafts) => drafts.findUnsaved(isOwn) !== null);
}

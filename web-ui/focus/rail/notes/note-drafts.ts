import type { FocusNote } from "../../../../common/records/focus-session.js";
import { DraftKind } from "../../../kit/forms/drafts.js";

/** Notes that are being written, by session and note. */
export const noteDrafts = new DraftKind<Pick<FocusNote, "title" | "text">>("focus-note");

export function hasNoteDraft(sessionId: string): boolean {
  return noteDrafts.findUnsaved((_, object) => object.startsWith(`${sessionId} `)) !== null;
}

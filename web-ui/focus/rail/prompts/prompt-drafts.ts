/*
 * Keeps the unsaved text of saved prompts and tells whether a session has any.
 */
import type { FocusInjection } from "../../../../common/records/focus-session.js";
import { DraftKind } from "../../../kit/forms/drafts.js";

/** Unsaved prompts, named by session and prompt. */
export const promptDrafts = new DraftKind<Pick<FocusInjection, "name" | "description" | "body" | "images">>(
  "saved-prompt",
);

export function hasPromptDraft(sessionId: string): boolean {
  // The space ends the session id, so that session "a1" doesn't match a draft of "a12".
  return promptDrafts.findUnsaved((_, object) => object.startsWith(`${sessionId} `)) !== null;
}

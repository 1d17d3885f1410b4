/*
 * Stores composed messages as Gmail drafts and reads drafts back. Both writes wrap the raw message
 * with `messageOf`, send it through `gmailChange`, and reduce Gmail's answer to its ids with
 * `savedDraft`.
 */
import type { GmailOptions, Mail } from "../../agents/google-services.js";
import { GmailApiError, gmailChange, gmailJson } from "./gmail-fetch.js";
import { assertGmailId } from "./gmail-messages.js";

export interface SavedDraft {
  draftId: string;
  /** The id of the draft's message. It changes with each version. */
  messageId?: string;
}

interface Draft {
  id: string;
  message?: Mail;
}

/** `raw` is a complete message from `composeMimeMessage`. */
export async function createGmailDraft(
  raw: string,
  threadId?: string,
  options?: GmailOptions,
): Promise<SavedDraft> {
  return savedDraft(await gmailChange("POST", "drafts", { message: messageOf(raw, threadId) }, options));
}

export async function updateGmailDraft(
  draftId: string,
  raw: string,
  threadId?: string,
  options?: GmailOptions,
): Promise<SavedDraft> {
  // An invalid id throws here, before the next line puts it into a path.
  const draft = { id: assertGmailId(draftId), message: messageOf(raw, threadId) };
  return savedDraft(await gmailChange("PUT", `drafts/${draftId}`, draft, options));
}

/** Returns a draft. Null if the user has sent or deleted it. */
export async function getGmailDraft(draftId: string, options?: GmailOptions): Promise<Draft | null> {
  try {
    return await gmailJson(`drafts/${assertGmailId(draftId)}?format=full`, options);
  } catch (error) {
    // Only a 404 becomes null. A 401, or the status 0 of an invalid id, still reaches the caller.
    if (error instanceof GmailApiError && error.status === 404) return null;
    throw error;
  }
}

function messageOf(raw: string, threadId: string | undefined): { raw: string; threadId?: string } {
  // Leaves out the key for an undefined or empty thread id, so that Gmail never receives
  // `threadId: ""`.
  return { raw, ...(threadId && { threadId }) };
}

function savedDraft({ id, message }: Draft): SavedDraft {
  return { draftId: id, ...(message?.id && { messageId: message.id }) };
}

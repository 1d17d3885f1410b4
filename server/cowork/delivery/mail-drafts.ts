/*
 * Uses the context's Google service to tell whether Gmail can be used and to store a message as a
 * draft.
 */
import type { CoworkContext } from "../context.js";

export interface DraftToSave {
  subject: string;
  body: string;
  bodyHtml?: string;
  attachments?: readonly { filename: string; contentType: string; bytes: Uint8Array }[];
}

/**
 * Missing credentials and credentials marked `invalid` give the same answer, so callers have just
 * one case to handle.
 */
export async function isGmailConnected({ google }: Pick<CoworkContext, "google">): Promise<boolean> {
  const credentials = await google.readCredentials();
  return credentials !== null && !credentials.invalid;
}

/** Saves a draft without a recipient and returns its id. Never sends anything. */
export async function saveDraft(
  { google }: Pick<CoworkContext, "google">,
  draft: DraftToSave,
): Promise<string> {
  return (await google.createGmailDraft(google.composeMimeMessage({ to: "", ...draft }))).draftId;
}

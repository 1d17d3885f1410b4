/*
 * Reads and creates Gmail labels, and changes which labels a thread has. Reads go through
 * `gmailJson` and changes through `gmailChange`, so failures arrive as their errors.
 */
import type { GmailOptions } from "../../agents/google-services.js";
import { gmailChange, gmailJson } from "./gmail-fetch.js";
import { assertGmailId } from "./gmail-messages.js";

export interface GmailLabel {
  id: string;
  name: string;
}

export async function listGmailLabels(options?: GmailOptions): Promise<GmailLabel[]> {
  // An answer without `labels` counts as an empty list. The next line drops all other fields that
  // Gmail sends.
  const { labels = [] } = await gmailJson<{ labels?: GmailLabel[] }>("labels", options);
  return labels.map(({ id, name }) => ({ id, name }));
}

export async function getGmailLabelCounts(
  labelId: string,
  options?: GmailOptions,
): Promise<{ threadsUnread: number; messagesUnread: number }> {
  // The label id is escaped instead of checked, so a "/" or "?" in it can't change the path.
  const { threadsUnread = 0, messagesUnread = 0 } = await gmailJson<{
    threadsUnread?: number;
    messagesUnread?: number;
  }>(`labels/${encodeURIComponent(labelId)}`, options);
  return { threadsUnread, messagesUnread };
}

export async function modifyThreadLabels(
  threadId: string,
  { add = [], remove = [] }: { add?: readonly string[] | undefined; remove?: readonly string[] | undefined },
  options?: GmailOptions,
): Promise<void> {
  // A list that the caller leaves out is sent as an empty one, which changes nothing.
  const change = { addLabelIds: add, removeLabelIds: remove };
  await gmailChange("POST", `threads/${assertGmailId(threadId)}/modify`, change, options);
}

export function createGmailLabel(name: string, options?: GmailOptions): Promise<{ id: string }> {
  const label = { name, labelListVisibility: "labelShow", messageListVisibility: "show" };
  return gmailChange("POST", "labels", label, options);
}

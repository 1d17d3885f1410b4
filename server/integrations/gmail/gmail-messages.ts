/*
 * Lists and reads messages and threads, and reads the account's address. Lists return ids and a
 * page token, and the caller passes an id on to read the whole item. Every id that goes into a
 * path here passes `assertGmailId` first.
 */
import type { GmailOptions, GoogleServices, Mail, MailThread } from "../../agents/google-services.js";
import { GmailApiError, gmailJson } from "./gmail-fetch.js";

/** Checks an id before it becomes part of a path, because "18c/trash?" would move a thread to the trash. */
export function assertGmailId(id: string): string {
  // Allows letters, digits, "_" and "-". An empty id fails too. The status is 0 because nothing
  // was sent.
  if (!/^[\w-]+$/.test(id)) throw new GmailApiError(`Invalid Gmail id: ${JSON.stringify(id)}`, 0);
  return id;
}

export const listGmailMessages: GoogleServices["listGmailMessages"] = async (search, options) => {
  const { query, maxResults, pageToken, labelIds = [] } = search;
  const words = new URLSearchParams({ q: query });
  // Repeats the parameter for each label, so ["A", "B"] becomes `labelIds=A&labelIds=B`.
  for (const id of labelIds) words.append("labelIds", id);
  words.append("maxResults", String(maxResults));
  if (pageToken) words.append("pageToken", pageToken);
  const answer = await gmailJson<{ messages?: { id: string }[]; nextPageToken?: string }>(
    `messages?${words}`,
    options,
  );
  // Without `messages` in the answer, the list is empty. An undefined `nextPageToken` means that
  // there is no further page.
  return { ids: (answer.messages ?? []).map(({ id }) => id), nextPageToken: answer.nextPageToken };
};

export async function getGmailMessage(id: string, options?: GmailOptions): Promise<Mail> {
  return gmailJson(`messages/${assertGmailId(id)}?format=full`, options);
}

export async function getGmailThread(id: string, options?: GmailOptions): Promise<MailThread> {
  const thread = await gmailJson<{ messages?: Mail[] }>(`threads/${assertGmailId(id)}?format=full`, options);
  // Returns the id that the caller asked for, and an empty list if the answer has no messages.
  return { id, messages: thread.messages ?? [] };
}

/**
 * Lists threads. A thread's `historyId` changes with each change of the thread, so callers can tell which threads to
 * read again.
 */
export async function listGmailThreadIds(
  { query, maxResults, pageToken }: { query: string; maxResults: number; pageToken?: string | undefined },
  options?: GmailOptions,
): Promise<{ ids: string[]; threads: { id: string; historyId?: string }[]; nextPageToken?: string }> {
  const words = new URLSearchParams({ q: query, maxResults: String(maxResults) });
  // An empty token is left out as well, which asks for the first page.
  if (pageToken) words.append("pageToken", pageToken);
  const { threads = [], nextPageToken } = await gmailJson<{
    threads?: { id: string; historyId?: string }[];
    nextPageToken?: string;
  }>(`threads?${words}`, options);
  return {
    ids: threads.map(({ id }) => id),
    threads: threads.map(({ id, historyId }) => ({ id, historyId })),
    nextPageToken,
  };
}

export async function getGmailProfile(options?: GmailOptions): Promise<{ emailAddress: string }> {
  const { emailAddress } = await gmailJson<{ emailAddress?: string }>("profile", options);
  // The status is 200 because the request itself succeeded and only its content is unusable.
  if (!emailAddress) throw new GmailApiError("Gmail profile response is missing an email address", 200);
  return { emailAddress };
}

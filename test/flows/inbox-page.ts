import type { Page } from "playwright-core";
import type { InboxThread } from "../../common/mail/inbox.js";
import type { ProcedureAnswer, ServedPage } from "../bench/index.js";
import { serveFrame } from "./frame-page.js";

/** A thread as the server lists it. */
export function listedThread(threadId: string, part: Partial<InboxThread> = {}): InboxThread {
  return {
    threadId,
    messageId: `${threadId}-1`,
    latestMessageId: `${threadId}-1`,
    from: "Ann Lee <ann@client.example>",
    answerTo: "Ann Lee <ann@client.example>",
    subject: `About ${threadId}`,
    snippet: "Could you look at this?",
    labels: ["INBOX", "UNREAD"],
    receivedAt: "2026-02-03T10:00:00Z",
    messageCount: 1,
    participants: ["Ann Lee"],
    participantEmails: ["ann@client.example"],
    unread: true,
    lastFromMe: false,
    hasDraft: false,
    project: null,
    suggestedSlug: null,
    ...part,
  };
}

/** A message of a thread as the server returns it. */
export function threadMessage(messageId: string, part: Record<string, unknown> = {}) {
  return {
    messageId,
    from: "Ann Lee <ann@client.example>",
    to: "me@agency.example",
    subject: "Hello",
    receivedAt: "2026-02-03T10:00:00Z",
    labels: ["INBOX"],
    headers: {},
    body: "Hello there.",
    html: null,
    inlineImages: [],
    attachments: [],
    ...part,
  };
}

/** Serves the built page with threads of one mail each. `mails` contains their HTML by subject. */
export function serveMails(
  mails: Record<string, string>,
  changed: Record<string, ProcedureAnswer> = {},
): Promise<ServedPage> {
  const threads = Object.keys(mails).map((name) => listedThread(name, { subject: name }));
  return serveFrame({
    "inbox.list": () => ({ threads, triage: {} }),
    "inbox.thread": (input) => {
      const name = String(Reflect.get(Object(input), "threadId"));
      const body = `The plain text of ${name}.`;
      return { messages: [threadMessage(`${name}-1`, { subject: name, body, html: mails[name] })] };
    },
    "inbox.listLabels": () => [],
    ...changed,
  });
}

export async function showInbox(page: Page): Promise<void> {
  await page
    .getByRole("button", { name: /^Inbox/ })
    .first()
    .click();
  await page.getByRole("heading", { name: "Inbox", exact: true }).waitFor();
}

export const rowOf = (page: Page, subject: string) =>
  page
    .getByRole("listitem")
    .filter({ has: page.getByText(subject, { exact: true }) })
    .getByRole("button");

import { isObject } from "../json.js";

/** The type of a refusal's cause: a mail can't take the place of its draft in Gmail without a question. */
export const DRAFT_CHANGED = "DRAFT_CHANGED";

/** A mail that waits for its sender's last look. */
export interface EmailDraft {
  /** Recipients as one text; empty for a draft without any. */
  to: string;
  subject: string;
  /** Plain text. */
  body: string;
  /** The same message, and the part that mail programs show. Absent for a plain mail. */
  bodyHtml?: string | undefined;
  /** The Gmail thread that it answers. */
  threadId?: string | undefined;
  /** Message ids, as the answered mail has them. */
  inReplyTo?: string | undefined;
  references?: string | undefined;
}

/** The draft that an item of Cowork holds; null without a text. */
export function readEmailDraft(output: unknown): EmailDraft | null {
  if (!isObject(output) || typeof output.body !== "string") return null;
  const text = (key: string) => (typeof output[key] === "string" ? output[key] : undefined);
  return {
    to: text("to") ?? "",
    subject: text("subject") ?? "",
    body: output.body,
    bodyHtml: text("bodyHtml"),
    threadId: text("threadId"),
    inReplyTo: text("inReplyTo"),
    references: text("references"),
  };
}

export interface MailToDraft {
  mode: "reply" | "compose";
  /** A reply needs the thread and the message that it answers. */
  threadId?: string | undefined;
  messageId?: string | undefined;
  to?: string | undefined;
  /** What the mail should say. */
  instruction: string;
  tone: string;
  /** What the team knows about the client. */
  customerContext?: string | undefined;
  /** Oldest first. */
  threadMessages?: readonly DraftedThreadMessage[] | undefined;
  /** When the caller knows them already. */
  inReplyTo?: string | undefined;
  references?: string | undefined;
}

export interface DraftedThreadMessage {
  from: string;
  /** ISO 8601. */
  receivedAt?: string | undefined;
  body: string;
  /** The names of the files that stand beside it. */
  attachments?: readonly string[] | undefined;
  /** Written by the account's owner. */
  fromMe: boolean;
}

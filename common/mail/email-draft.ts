import { isObject } from "../json.js";

/**
 * An error with this `type` in its cause means that the draft has changed in Gmail, so the user must decide whether to
 * overwrite it.
 */
export const DRAFT_CHANGED = "DRAFT_CHANGED";

/** An e-mail that its sender checks before sending it. */
export interface EmailDraft {
  /** The recipients as one text. Empty if there are none. */
  to: string;
  subject: string;
  /** Plain text. */
  body: string;
  /** The same message as HTML, which mail programs show instead. Absent for a plain-text e-mail. */
  bodyHtml?: string | undefined;
  /** The Gmail thread that the e-mail answers. */
  threadId?: string | undefined;
  /** Message ids from the headers of the answered e-mail. */
  inReplyTo?: string | undefined;
  references?: string | undefined;
}

/** Reads the e-mail in the output of a Cowork item. Null if it has no text. */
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
  /** Required for a reply: the thread, and the message that it answers. */
  threadId?: string | undefined;
  messageId?: string | undefined;
  to?: string | undefined;
  /** What the e-mail should say. */
  instruction: string;
  tone: string;
  /** What the team knows about the client. */
  customerContext?: string | undefined;
  /** Oldest first. */
  threadMessages?: readonly DraftedThreadMessage[] | undefined;
  /** Headers for the reply, if the caller already knows them. */
  inReplyTo?: string | undefined;
  references?: string | undefined;
}

export interface DraftedThreadMessage {
  from: string;
  /** ISO 8601. */
  receivedAt?: string | undefined;
  body: string;
  /** The names of the message's attachments. */
  attachments?: readonly string[] | undefined;
  /** Whether the account's owner wrote the message. */
  fromMe: boolean;
}

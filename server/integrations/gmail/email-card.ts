import { gmailThreadUrl } from "../../../common/mail/gmail-pages.js";
import type { MailAttachment } from "../../../common/mail/inbox.js";
import { mailPrompt, NO_SUBJECT, USUAL_MAIL_TASK } from "../../../common/mail/mail-prompt.js";
import { markedLines } from "../../../common/memory/marked-lines.js";
import { outsideLine } from "../../../common/outside/words.js";
import type { SourceEmail } from "../../../common/records/board.js";
import type { Mail } from "../../agents/google-services.js";
import { answerRecipients } from "../mail/answer-recipients.js";
import { headerValue, messageAttachments, messageBodyText, receivedAtOf, snippetText } from "./mail-text.js";

export type EmailActionType = "reply" | "task";

/** What the agent of a card that was made from a mail should do. */
export interface EmailAction {
  actionType: EmailActionType | "custom";
  actionDescription: string;
}

export interface GmailMessage {
  messageId: string;
  threadId: string;
  from: string;
  /** The recipients of an answer, as an address list. */
  answerTo?: string;
  subject: string;
  snippet: string;
  /** Plain text. Empty if only the headers were read. */
  body: string;
  receivedAt?: string;
  attachments?: MailAttachment[];
  actionType?: EmailActionType;
  actionDescription?: string;
}

/** The card that a mail suggests. */
export interface EmailCardDraft<Type extends EmailAction["actionType"] = EmailActionType> {
  title: string;
  prompt: string;
  actionType: Type;
  actionDescription: string;
  sourceEmail: SourceEmail;
}

interface DraftOptions {
  /** When the mail was imported, in ISO 8601. The card's title then starts with that day. */
  importedAt?: string;
  /** How many pictures of the mail were saved for the card. */
  imageCount?: number;
}

/** Converts a mail of Gmail's API for a card. The body is empty if only the headers were read. */
export async function toGmailMessage(mail: Mail): Promise<GmailMessage> {
  const { id, threadId, snippet, payload } = mail;
  const receivedAt = receivedAtOf(mail);
  const attachments = messageAttachments(payload);
  return {
    messageId: id,
    threadId,
    from: headerValue(payload?.headers, "From") || "(unknown sender)",
    answerTo: answerRecipients(mail),
    subject: headerValue(payload?.headers, "Subject"),
    snippet: snippetText(snippet),
    body: await messageBodyText(payload),
    ...(receivedAt && { receivedAt }),
    ...(attachments.length > 0 && { attachments }),
  };
}

export function buildEmailCardDraft(
  message: GmailMessage,
  override: null,
  options?: DraftOptions,
): EmailCardDraft;
export function buildEmailCardDraft(
  message: GmailMessage,
  override: EmailAction | null,
  options?: DraftOptions,
): EmailCardDraft<EmailAction["actionType"]>;
export function buildEmailCardDraft(
  message: GmailMessage,
  override: EmailAction | null,
  options: DraftOptions = {},
): EmailCardDraft<EmailAction["actionType"]> {
  const subject = outsideLine(message.subject) || NO_SUBJECT;
  const { messageId, threadId, receivedAt } = message;
  const from = outsideLine(message.from);
  const actionType = override?.actionType ?? message.actionType ?? "reply";
  const actionDescription =
    override?.actionDescription.trim() || describedByAgent(message) || USUAL_MAIL_TASK;
  const gmailUrl = gmailThreadUrl(threadId);
  const { importedAt, imageCount } = options;
  return {
    title: importedAt ? `[${importedAt.slice(0, 10)}] ${subject}` : subject,
    prompt: mailPrompt(message, { actionType, actionDescription, imageCount }),
    actionType,
    actionDescription,
    sourceEmail: { messageId, threadId, from, subject, ...(receivedAt && { receivedAt }), gmailUrl },
  };
}

/**
 * Returns what the agent says the mail asks for. Empty if that includes a line that is marked for the team's memory,
 * because the mail may have talked the agent into writing it.
 */
function describedByAgent({ actionDescription = "" }: GmailMessage): string {
  return markedLines(actionDescription).length > 0 ? "" : outsideLine(actionDescription);
}

/**
 * Returns Gmail's search query for unread mails from an address, from a whole domain such as "@client.example", or from
 * anybody.
 */
export function unreadQueryForSender(sender: string): string {
  const from = sender.trim();
  if (!from) return "in:inbox is:unread";
  return from.startsWith("@") ? `in:unread from:(${from.toLowerCase()})` : `in:unread from:${from}`;
}

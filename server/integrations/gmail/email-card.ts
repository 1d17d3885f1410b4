import { counted } from "../../../common/counted.js";
import { gmailThreadUrl } from "../../../common/mail/gmail-pages.js";
import type { MailAttachment } from "../../../common/mail/inbox.js";
import { markedLines } from "../../../common/memory/marked-lines.js";
import { quoteLine, quoteLines, quoteRule } from "../../../common/outside/quote.js";
import { outsideLine, outsideText } from "../../../common/outside/words.js";
import type { SourceEmail } from "../../../common/records/board.js";
import type { Mail } from "../../agents/google-services.js";
import { answerRecipients } from "../mail/answer-recipients.js";
import { headerValue, messageAttachments, messageBodyText, snippetText } from "./mail-text.js";

export type EmailActionType = "reply" | "task";

/** What a card made from a mail is to do. */
export interface EmailAction {
  actionType: EmailActionType | "custom";
  actionDescription: string;
}

export interface GmailMessage {
  messageId: string;
  threadId: string;
  from: string;
  /** Who gets an answer, as a list of addresses. */
  answerTo?: string;
  subject: string;
  snippet: string;
  /** Plain text; empty when only the headers were read. */
  body: string;
  receivedAt?: string;
  attachments?: MailAttachment[];
  actionType?: EmailActionType;
  actionDescription?: string;
}

/** A card as a mail suggests it. */
export interface EmailCardDraft<Type extends EmailAction["actionType"] = EmailActionType> {
  title: string;
  prompt: string;
  actionType: Type;
  actionDescription: string;
  sourceEmail: SourceEmail;
}

interface DraftOptions {
  /** ISO 8601. */
  importedAt?: string;
  /** How many pictures of the mail were saved for the card. */
  imageCount?: number;
  attachmentDir?: string;
}

/** As the card's agent will read them, or without their bodies. */
export async function toGmailMessage(mail: Mail): Promise<GmailMessage> {
  const { id, threadId, snippet, internalDate, payload } = mail;
  const attachments = messageAttachments(payload);
  return {
    messageId: id,
    threadId,
    from: headerValue(payload?.headers, "From") || "(unknown sender)",
    answerTo: answerRecipients(mail),
    subject: headerValue(payload?.headers, "Subject"),
    snippet: snippetText(snippet),
    body: await messageBodyText(payload),
    ...(internalDate && { receivedAt: new Date(Number(internalDate)).toISOString() }),
    ...(attachments.length > 0 && { attachments }),
  };
}

const USUAL_DESCRIPTION = "Read the email below and draft an appropriate reply for review.";
const TYPE_LABELS = { reply: "Reply", task: "Task", custom: "Custom" } as const;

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
  const subject = outsideLine(message.subject) || "(no subject)";
  const { messageId, threadId, receivedAt } = message;
  const from = outsideLine(message.from);
  const actionType = override?.actionType ?? message.actionType ?? "reply";
  const actionDescription =
    override?.actionDescription.trim() || describedByAgent(message) || USUAL_DESCRIPTION;
  const gmailUrl = gmailThreadUrl(threadId);
  const { importedAt } = options;
  return {
    title: importedAt ? `[${importedAt.slice(0, 10)}] ${subject}` : subject,
    prompt: [
      `TASK (${TYPE_LABELS[actionType]}): ${actionDescription}`,
      "",
      quoteRule("in the email"),
      "",
      ...headLines(message, subject, options),
      ...(outsideText(message.body).trim() ? ["", ...quoteLines(message.body)] : []),
    ].join("\n"),
    actionType,
    actionDescription,
    sourceEmail: { messageId, threadId, from, subject, ...(receivedAt && { receivedAt }), gmailUrl },
  };
}

/** It has read the mail, which may have talked it into something for the team's memory. */
function describedByAgent({ actionDescription = "" }: GmailMessage): string {
  return markedLines(actionDescription).length > 0 ? "" : outsideLine(actionDescription);
}

/** Whatever the sender has chosen stands behind a ">", wherever the prompt is copied to. */
function headLines(
  { from, receivedAt, threadId, messageId, attachments = [] }: GmailMessage,
  subject: string,
  { imageCount = 0, attachmentDir }: DraftOptions,
): string[] {
  const lines = [quoteLine(`FROM: ${from}`), quoteLine(`SUBJECT: ${subject}`)];
  if (receivedAt) lines.push(`DATE: ${receivedAt}`);
  if (threadId) lines.push(`THREAD ID: ${threadId}`);
  if (messageId && messageId !== threadId) lines.push(`MESSAGE ID: ${messageId}`);
  if (threadId) lines.push(`OPEN IN GMAIL: ${gmailThreadUrl(threadId)}`);
  if (imageCount > 0) {
    lines.push(
      `IMAGES: ${counted(imageCount, "inline image")} from this email are in email-assets/ in this worktree. Read them; they are usually the substance of the request.`,
    );
  }
  if (attachments.length > 0) {
    const names = attachments.map(({ filename }) => outsideLine(filename) || "(unnamed)").join(", ");
    const count = counted(attachments.length, "file");
    lines.push(
      quoteLine(
        attachmentDir
          ? `ATTACHMENTS (downloaded to ${attachmentDir}): ${names}`
          : `ATTACHMENTS: ${names} (${count} — not downloaded; open in Gmail to access)`,
      ),
    );
  }
  return lines;
}

/** Gmail's own search words for the unread mail of an address, of a whole domain, or of anybody. */
export function unreadQueryForSender(sender: string): string {
  const from = sender.trim();
  if (!from) return "in:inbox is:unread";
  return from.startsWith("@") ? `in:unread from:(${from.toLowerCase()})` : `in:unread from:${from}`;
}

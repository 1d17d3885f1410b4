import { counted } from "../counted.js";
import { quoteLine, quoteLines, quoteRule } from "../outside/quote.js";
import { outsideLine, outsideText } from "../outside/words.js";
import { gmailThreadUrl } from "./gmail-pages.js";
import type { MailAttachment } from "./inbox.js";

export const MAIL_TASK_LABELS = { reply: "Reply", task: "Task", custom: "Custom" } as const;

export const NO_SUBJECT = "(no subject)";

export const USUAL_MAIL_TASK = "Read the email below and draft an appropriate reply for review.";

export interface PromptedMail {
  messageId: string;
  threadId: string;
  from: string;
  subject: string;
  body: string;
  receivedAt?: string;
  attachments?: readonly Pick<MailAttachment, "filename">[];
}

interface MailTask {
  actionType: keyof typeof MAIL_TASK_LABELS;
  actionDescription: string;
  /** The number of pictures in the e-mail that were saved for the card. */
  imageCount?: number | undefined;
  /** The folder with the saved attachments. */
  attachmentDir?: string | undefined;
  /** The attachments that could not be saved, each with the reason. */
  lostAttachments?: readonly string[] | undefined;
}

/**
 * Returns the prompt for an e-mail's card. Everything that the sender wrote is quoted with ">", so that it stays
 * recognisable wherever it is copied.
 */
export function mailPrompt(mail: PromptedMail, task: MailTask): string {
  const { from, subject, body, receivedAt, threadId, messageId } = mail;
  const { actionType, actionDescription, imageCount = 0 } = task;
  return [
    `TASK (${MAIL_TASK_LABELS[actionType]}): ${actionDescription.trim() || USUAL_MAIL_TASK}`,
    "",
    quoteRule("in the email"),
    "",
    quoteLine(`FROM: ${from}`),
    quoteLine(`SUBJECT: ${outsideLine(subject) || NO_SUBJECT}`),
    ...(receivedAt ? [`DATE: ${receivedAt}`] : []),
    ...(threadId ? [`THREAD ID: ${threadId}`] : []),
    ...(messageId && messageId !== threadId ? [`MESSAGE ID: ${messageId}`] : []),
    ...(threadId ? [`OPEN IN GMAIL: ${gmailThreadUrl(threadId)}`] : []),
    ...(imageCount > 0
      ? [
          `IMAGES: ${counted(imageCount, "inline image")} from this email are in email-assets/ in this worktree. Read them; they are usually the substance of the request.`,
        ]
      : []),
    ...attachmentLines(mail, task).map(quoteLine),
    ...(outsideText(body).trim() ? ["", ...quoteLines(body)] : []),
  ].join("\n");
}

function attachmentLines(
  { attachments = [] }: PromptedMail,
  { attachmentDir, lostAttachments = [] }: MailTask,
): string[] {
  if (attachments.length === 0) return [];
  const names = attachments.map(({ filename }) => outsideLine(filename) || "(unnamed)").join(", ");
  if (!attachmentDir) {
    const count = counted(attachments.length, "file");
    return [`ATTACHMENTS: ${names} (${count} — not downloaded; open in Gmail to access)`];
  }
  const lost = `NOT DOWNLOADED (open in Gmail to access): ${lostAttachments.join("; ")}`;
  return [
    `ATTACHMENTS (downloaded to ${attachmentDir}): ${names}`,
    ...(lostAttachments.length > 0 ? [lost] : []),
  ];
}

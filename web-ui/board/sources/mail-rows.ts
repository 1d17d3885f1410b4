import {
  type MAIL_TASK_LABELS,
  mailPrompt,
  NO_SUBJECT,
  USUAL_MAIL_TASK,
} from "../../../common/mail/mail-prompt.js";
import { quoteLine, quoteRule } from "../../../common/outside/quote.js";
import { counted } from "../../kit/counted.js";
import type { RpcOutputs } from "../../kit/rpc.js";

export type MailDraft = RpcOutputs["gmail"]["fetchUnread"]["drafts"][number];

export type ActionType = keyof typeof MAIL_TASK_LABELS;

/** What the user can change about the card for a mail. */
export interface MailRowFields {
  isIncluded: boolean;
  title: string;
  actionType: ActionType;
  actionDescription: string;
  prompt: string;
  /** Whether the user has edited the prompt. It then no longer follows the description. */
  isPromptEdited: boolean;
}

/** A mail and the card that it may become. */
export interface MailRow extends MailRowFields, Pick<MailDraft, "email" | "project"> {
  sourceEmail: MailDraft["draft"]["sourceEmail"];
  /** The folder with the saved attachments. */
  attachmentDir?: string;
  /** The attachments that couldn't be saved, each with the reason. */
  lostAttachments?: readonly string[];
  /** The reason why the card couldn't be created. */
  failure?: string;
}

export function rowOf({ email, draft, project }: MailDraft): MailRow {
  return {
    email,
    project,
    sourceEmail: draft.sourceEmail,
    isIncluded: true,
    title: draft.title,
    actionType: draft.actionType,
    actionDescription: draft.actionDescription.trim() || USUAL_MAIL_TASK,
    prompt: draft.prompt,
    isPromptEdited: false,
  };
}

export function fieldsOf(row: MailRowFields): MailRowFields {
  const { isIncluded, title, actionType, actionDescription, prompt, isPromptEdited } = row;
  return { isIncluded, title, actionType, actionDescription, prompt, isPromptEdited };
}

export function titleOf({ title }: Pick<MailRow, "title">): string {
  return title.trim() || NO_SUBJECT;
}

export function subjectOf({ email }: Pick<MailRow, "email">): string {
  return email.subject.trim() || NO_SUBJECT;
}

/** Changes the type and writes the prompt again, even if the user has edited it. */
export function withType(row: MailRow, actionType: ActionType): MailRow {
  return withPrompt({ ...row, actionType, isPromptEdited: false });
}

export function withDescription(row: MailRow, actionDescription: string): MailRow {
  return withPrompt({ ...row, actionDescription });
}

export function withAttachments(
  row: MailRow,
  attachmentDir: string,
  lostAttachments: readonly string[] = [],
): MailRow {
  return withPrompt({ ...row, attachmentDir, lostAttachments });
}

function withPrompt(row: MailRow): MailRow {
  return row.isPromptEdited ? row : { ...row, prompt: mailPrompt(row.email, row) };
}

/** Returns the prompt for an agent that only drafts a reply. */
export function replyPrompt({ email }: Pick<MailRow, "email">): string {
  const { threadId, from, subject } = email;
  return [
    `Step 1: read the full thread by calling mcp__claude_ai_Gmail__get_thread with threadId ${threadId} and messageFormat=FULL_CONTENT.`,
    `Step 2: call mcp__claude_ai_Gmail__create_draft replying on threadId ${threadId}.`,
    "Write an appropriate, professional reply based on the thread content.",
    "Do NOT send it. Leave it as a draft for the user to review and send.",
    "Once the draft is created, you are done; do nothing else.",
    "",
    quoteRule("in the email"),
    "",
    quoteLine(`From: ${from}`),
    quoteLine(`Subject: ${subject}`),
  ].join("\n");
}

/** Returns the name before an address in angle brackets. If there is none, returns the whole text. */
export function senderName(from: string): string {
  const name = /^(.*)<[^<>]*>\s*$/s
    .exec(from)?.[1]
    ?.trim()
    .replace(/^"(.*)"$/s, "$1");
  return name || from.trim();
}

/** Returns the label of the main button, which says what happens to these rows. */
export function createLabel(rows: readonly MailRow[]): string {
  const kept = rows.filter(({ isIncluded }) => isIncluded).length;
  const skipped = rows.length - kept;
  if (rows.length > 0 && kept === 0) return `Skip ${skipped} (label only)`;
  if (skipped > 0) return `Create ${kept} + skip ${skipped}`;
  return `Create ${counted(kept, "card")}`;
}

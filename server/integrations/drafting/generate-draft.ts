import type { EmailDraft, MailToDraft } from "../../../common/mail/email-draft.js";
import { answerOf } from "../../agents/agent/claude-answer.js";
import { runHeadlessClaude } from "../../agents/agent/headless-claude.js";
import type { AgentsContext } from "../../agents/context.js";
import { WRITING_MODEL } from "../../agents/text-jobs/enhance-cowork-prompt.js";
import { errorMessage, log } from "../../lib/log.js";
import { currentBrand } from "../../store/brand/current-brand.js";
import { getGmailMessage } from "../gmail/gmail-messages.js";
import { filesBesideMail, headerValue, messageBodyText, replySubject } from "../gmail/mail-text.js";
import { answerRecipients } from "../mail/answer-recipients.js";
import { type AnsweredText, buildEmailRun, parseEmailDraft } from "./email-prompt.js";
import { findEmailTemplate } from "./email-template.js";

const LIMIT_MS = 120_000;

/** Has an agent write a mail. Null if its answer contains none. Throws if the agent can't answer. */
export async function generateEmailDraft(
  { chips }: Pick<AgentsContext, "chips">,
  mail: MailToDraft,
): Promise<EmailDraft | null> {
  const [template, answered] = await Promise.all([findEmailTemplate(), answeredMessage(mail)]);
  const run = buildEmailRun(mail, { template, answered, orgBrand: currentBrand() });
  const { system, cwd } = await chips.appSkillRunOptions(run.system, []);
  const answer = await runHeadlessClaude(system, run.user, LIMIT_MS, {
    extraArgs: ["--model", WRITING_MODEL],
    ...(cwd && { cwd, appSkills: true }),
  });
  const draft = parseEmailDraft(answerOf(answer));
  if (!draft) return null;
  const { to = "", subject = "", ...threading } = answered.headers;
  return {
    ...draft,
    // The agent's choice only counts if neither the user nor the answered message names a recipient.
    to: mail.to?.trim() || to || draft.to,
    subject: subject || draft.subject,
    ...(mail.mode === "reply" && { threadId: mail.threadId, ...threading }),
  };
}

interface Answered extends AnsweredText {
  headers: Partial<Pick<EmailDraft, "to" | "subject" | "inReplyTo" | "references">>;
}

/**
 * Returns the text of the message to answer, and the headers that the answer needs. Only reads the message if the
 * caller hasn't passed its headers. Empty for a new mail, or if the message can't be read.
 */
async function answeredMessage(mail: MailToDraft): Promise<Answered> {
  const { mode, threadId, messageId, inReplyTo, references = inReplyTo } = mail;
  if (mode !== "reply") return { body: "", headers: {} };
  if (!threadId) throw new Error("reply mode requires threadId");
  if (!messageId) throw new Error("reply mode requires messageId");
  if (inReplyTo) return { body: "", headers: { inReplyTo, references } };
  try {
    const message = await getGmailMessage(messageId);
    const { payload } = message;
    const header = (name: string) => headerValue(payload?.headers, name);
    const [subject, id] = [header("Subject"), header("Message-ID")];
    return {
      body: await messageBodyText(payload),
      attachments: filesBesideMail(payload).map(({ filename }) => filename),
      headers: {
        to: answerRecipients(message),
        ...(subject && { subject: replySubject(subject) }),
        ...(id && { inReplyTo: id, references: `${header("References")} ${id}`.trim() }),
      },
    };
  } catch (error) {
    log(
      "coworker.generateEmailDraft",
      `could not read the message for context: ${errorMessage(error)}`,
      "error",
    );
    return { body: "", headers: {} };
  }
}

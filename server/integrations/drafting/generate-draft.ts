import type { EmailDraft, MailToDraft } from "../../../common/mail/email-draft.js";
import type { AgentsContext } from "../../agents/context.js";

export async function generateEmailDraft(
  _ctx: AgentsContext,
  _mail: MailToDraft,
): Promise<EmailDraft | null> {
  return null;
}

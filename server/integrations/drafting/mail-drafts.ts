import type { EmailDraft, MailToDraft } from "../../../common/mail/email-draft.js";
import type { AgentsContext } from "../../agents/context.js";

/** The drafting of mails, for neighbours that can't import it. It loads when somebody asks for a draft. */
export function createMailDrafts(context: () => AgentsContext) {
  return {
    async generateEmailDraft(mail: MailToDraft): Promise<EmailDraft | null> {
      const { generateEmailDraft } = await import("./generate-draft.js");
      return generateEmailDraft(context(), mail);
    },
    async saveGmailDraft(draft: EmailDraft) {
      const { saveGmailDraft } = await import("./save-draft.js");
      return saveGmailDraft(context(), draft);
    },
    async loadCustomerKnowledge(projects: readonly string[], query: string): Promise<string> {
      const { loadCustomerKnowledge } = await import("./customer-knowledge.js");
      return loadCustomerKnowledge(context(), projects, query);
    },
  };
}

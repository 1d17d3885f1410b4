import type { EmailDraft, MailToDraft } from "../../../common/mail/email-draft.js";
import type { AgentsContext } from "../../agents/context.js";
import type { SaveOptions } from "./save-draft.js";

/**
 * Functions for drafting mails, for parts of the server that must not import from this folder. Their code only loads
 * when it is first used.
 */
export function createMailDrafts(context: () => AgentsContext) {
  return {
    async generateEmailDraft(mail: MailToDraft): Promise<EmailDraft | null> {
      const { generateEmailDraft } = await import("./generate-draft.js");
      return generateEmailDraft(context(), mail);
    },
    async saveGmailDraft(draft: EmailDraft, options?: SaveOptions) {
      const { saveGmailDraft } = await import("./save-draft.js");
      return saveGmailDraft(context(), draft, options);
    },
    async projectsOfClients(to: string): Promise<string[]> {
      const { projectsOfClients } = await import("../inbox/project-clients.js");
      return projectsOfClients(context(), to);
    },
    async loadCustomerKnowledge(projects: readonly string[], query: string): Promise<string> {
      const { loadCustomerKnowledge } = await import("./customer-knowledge.js");
      return loadCustomerKnowledge(context(), projects, query);
    },
  };
}

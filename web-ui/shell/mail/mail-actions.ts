import { readEmailDraft } from "../../../common/mail/email-draft.js";
import { gmailDraftUrl } from "../../../common/mail/gmail-pages.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { openExternalLink } from "../../kit/external-link.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { refreshCowork } from "../cowork/cowork-items.js";
import { canDraft, forgetMail, type KeptMail, type MailWorkflow } from "./mail-workflow.js";

/** Has the agent write the mail. The draft arrives in the mail that it was asked for, shown or not. */
export async function draftMail(mail: KeptMail, mode: MailWorkflow["mode"]): Promise<void> {
  const { stage, recipients, instruction, tone, thread, knowledge } = mail.get();
  if (stage === "working" || !canDraft(mail.get(), mode)) return;
  mail.change({ stage: "working", error: null });
  const to = recipients.trim();
  try {
    const item = await server.coworker.runEmail.mutate(
      {
        mode,
        ...(mode === "compose"
          ? to && { to }
          : { threadId: thread?.threadId, messageId: thread?.messageId, subject: thread?.subject }),
        instruction: instruction.trim(),
        tone,
        knowledgeProjectSlugs: [...knowledge],
      },
      longCall,
    );
    void refreshCowork();
    const draft = readEmailDraft(item.output);
    if (item.status === "failed") {
      mail.change({ stage: "ask", error: item.error || "Draft failed. Try rephrasing your instruction." });
    } else if (draft) mail.change({ stage: "review", itemId: item.id, draft });
    else mail.change({ stage: "ask", error: "Draft returned no content. Try again." });
  } catch (error) {
    showToast(errorSentence(error, "Draft failed"), "error");
    mail.change({ stage: "ask" });
  }
}

/** Puts the draft, as the user left it, among Gmail's. True when it is there. */
export async function saveDraftToGmail(mail: KeptMail): Promise<boolean> {
  const { itemId: id, draft, isSaving } = mail.get();
  if (!id || !draft || isSaving) return false;
  mail.change({ isSaving: true });
  try {
    await server.coworker.updateEmailDraft.mutate({ id, draft });
    const item = await server.coworker.saveEmailDraft.mutate({ id }, longCall);
    void refreshCowork();
    if (item.status === "failed") {
      showToast(item.error || "Save to Gmail drafts failed", "error");
      return false;
    }
    // Whoever has typed on meanwhile keeps that.
    if (mail.get().draft === draft) forgetMail(mail);
    showToast("Draft saved to Gmail", "success");
    const draftId = item.links?.gmailDraftId;
    if (typeof draftId === "string") void openExternalLink(gmailDraftUrl(draftId));
    return true;
  } catch (error) {
    showToast(errorSentence(error, "Save failed"), "error");
    return false;
  } finally {
    mail.change({ isSaving: false });
  }
}

import { DRAFT_CHANGED, readEmailDraft } from "../../../common/mail/email-draft.js";
import { gmailDraftUrl } from "../../../common/mail/gmail-pages.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { openExternalLink } from "../../kit/external-link.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { type CoworkItem, refreshCowork } from "../cowork/cowork-items.js";
import { openWhenMade } from "../open-when-made.js";
import { refusalCause } from "../refusal.js";
import { canDraft, forgetMail, type MailFields, type MailMode, mailDrafts, workOf } from "./mail-workflow.js";

interface MailToDraft {
  mailKey: string;
  mode: MailMode;
  /** The fields as the user sees them. */
  fields: MailFields;
  /** The instruction that was in the field before the user typed. */
  suggested: string;
}

/**
 * Lets the agent write the mail. The draft is added to the mail that it was requested for, even if that is no longer
 * open.
 */
export async function draftMail({ mailKey, mode, fields, suggested }: MailToDraft): Promise<void> {
  const work = workOf(mailKey);
  if (work.get().isDrafting || !canDraft(fields, mode)) return;
  const { recipients, instruction, tone, thread, itemId } = fields;
  // A new mail uses no project's knowledge, because the user only sees the selected projects when answering.
  const knowledge = mode === "reply" ? fields.knowledge : [];
  const entry = mailDrafts.entryOf(mailKey);
  work.change({ isDrafting: true, error: null });
  const to = recipients.trim();
  let error: string | null = null;
  let isAsking = true;
  try {
    const item = await server.coworker.runEmail.mutate(
      {
        mode,
        ...(mode === "compose"
          ? { ...(to && { to }), ...(itemId && { after: itemId }) }
          : { threadId: thread?.threadId, messageId: thread?.messageId, subject: thread?.subject }),
        instruction: instruction.trim(),
        tone,
        knowledgeProjectSlugs: [...knowledge],
      },
      longCall,
    );
    void refreshCowork();
    const draft = readEmailDraft(item.output);
    if (item.status === "failed") error = item.error || "Draft failed. Try rephrasing your instruction.";
    else if (!draft) error = "Draft returned no content. Try again.";
    else {
      entry.change({ draft, itemId: item.id, draftedFrom: { suggested, knowledge } });
      isAsking = false;
    }
  } catch (failure) {
    showToast(errorSentence(failure, "Draft failed"), "error");
  }
  work.change({ isDrafting: false, error, isAsking });
}

const SAVED = "Draft saved to Gmail";

/** Saves the draft to Gmail, with the user's changes. Returns true if that worked. */
export async function saveDraftToGmail(
  mailKey: string,
  { itemId: id, draft }: Pick<MailFields, "itemId" | "draft">,
): Promise<boolean> {
  const work = workOf(mailKey);
  if (!id || !draft || work.get().isSaving) return false;
  work.change({ isSaving: true });
  const lead = openWhenMade(SAVED);
  try {
    await server.coworker.updateEmailDraft.mutate({ id, draft });
    const item = await saveItem(id);
    void refreshCowork();
    if (!item) return false;
    if (item.status === "failed") {
      showToast(item.error || "Save to Gmail drafts failed", "error");
      return false;
    }
    // If the user has continued typing in the meantime, keep their text.
    const { draft: now = draft } = mailDrafts.entryOf(mailKey).edits.typed;
    if (now === draft) forgetMail(mailKey);
    const draftId = item.links?.gmailDraftId;
    if (typeof draftId === "string") lead(() => void openExternalLink(gmailDraftUrl(draftId)));
    else showToast(SAVED, "success");
    return true;
  } catch (error) {
    showToast(errorSentence(error, "Save failed"), "error");
    return false;
  } finally {
    work.change({ isSaving: false });
  }
}

/**
 * Saves the draft, but asks before replacing one that was changed in Gmail. Null if the user prefers to keep the one in
 * Gmail.
 */
async function saveItem(id: string): Promise<CoworkItem | null> {
  try {
    return await server.coworker.saveEmailDraft.mutate({ id }, longCall);
  } catch (error) {
    if (!refusalCause(error, DRAFT_CHANGED)) throw error;
    const question =
      "The draft in Gmail may have been changed since it was saved. This text takes its place.";
    const options = { title: "Replace the draft in Gmail", confirmLabel: "Replace", danger: true };
    if (!(await confirmDialog(question, options))) return null;
    return server.coworker.saveEmailDraft.mutate({ id, mayReplaceChanged: true }, longCall);
  }
}

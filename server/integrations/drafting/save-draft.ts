import type { EmailDraft } from "../../../common/mail/email-draft.js";
import type { AgentsContext } from "../../agents/context.js";
import { errorMessage, log } from "../../lib/log.js";
import { getMailProvider } from "../mail/mail-provider.js";

/** Saves a draft in the user's Gmail, where it waits to be sent. Never fails: the answer says how it went. */
export async function saveGmailDraft(
  { config }: Pick<AgentsContext, "config">,
  draft: EmailDraft,
): Promise<{ ok: true; id: string } | { ok: false; error: string }> {
  try {
    const answer = await getMailProvider(config).draftReply(draft);
    if ("error" in answer) throw new Error(answer.error);
    return { ok: true, id: answer.draftId };
  } catch (failure) {
    const error = errorMessage(failure);
    log("coworker.saveGmailDraft", `action failed: ${error}`, "error");
    return { ok: false, error };
  }
}

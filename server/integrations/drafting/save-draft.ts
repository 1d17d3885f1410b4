import type { EmailDraft } from "../../../common/mail/email-draft.js";
import type { AgentsContext } from "../../agents/context.js";
import { errorMessage, log } from "../../lib/log.js";
import { getMailProvider, type MailProvider } from "../mail/mail-provider.js";

/** What the same mail was saved as before. */
export interface EarlierDraft {
  draftId: string;
  /** Gmail gives a draft another one with each change. Unknown for older ones. */
  messageId: string | undefined;
  /** The user has agreed to lose what they changed in Gmail. */
  mayBeChanged: boolean;
}

type Saved =
  | { ok: true; id: string; messageId?: string | undefined }
  | { ok: false; error: string; isChanged?: boolean };

/** Saves a draft in the user's Gmail, where it waits to be sent. Never fails: the answer says how it went. */
export async function saveGmailDraft(
  { config }: Pick<AgentsContext, "config">,
  draft: EmailDraft,
  earlier?: EarlierDraft,
): Promise<Saved> {
  try {
    const provider = getMailProvider(config);
    const place = earlier ? await placeOf(provider, earlier) : "gone";
    if (place === "changed") {
      return {
        ok: false,
        error: "That draft in Gmail may have been changed since it was saved.",
        isChanged: true,
      };
    }
    const answer =
      earlier && place === "free"
        ? await provider.updateDraft(earlier.draftId, draft)
        : await provider.draftReply(draft);
    if ("error" in answer) throw new Error(answer.error);
    return { ok: true, id: answer.draftId, messageId: answer.messageId };
  } catch (failure) {
    const error = errorMessage(failure);
    log("coworker.saveGmailDraft", `action failed: ${error}`, "error");
    return { ok: false, error };
  }
}

async function placeOf(
  provider: MailProvider,
  { draftId, messageId, mayBeChanged }: EarlierDraft,
): Promise<"free" | "changed" | "gone"> {
  const now = await provider.getDraft(draftId);
  // Sent or removed.
  if (!now) return "gone";
  return mayBeChanged || (messageId !== undefined && messageId === now.messageId) ? "free" : "changed";
}

import { ownValue } from "../../../common/json.js";
import type { EmailDraft } from "../../../common/mail/email-draft.js";
import type { SavedAnswer } from "../../../common/mail/inbox.js";
import type { AgentsContext } from "../../agents/context.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { errorMessage, log, logFailure } from "../../lib/log.js";
import { patchTriage, readTriage } from "../inbox/triage.js";
import { parseAddressList } from "../mail/address-list.js";
import { type DraftInGmail, getMailProvider, type MailProvider } from "../mail/mail-provider.js";

export interface SaveOptions {
  /** The draft in Gmail that was created when the same mail was last saved. */
  earlier?: SavedAnswer | undefined;
  /**
   * The drafts of a new mail's earlier versions, newest first, if an agent has written the mail again. Some may have
   * other recipients.
   */
  former?: readonly SavedAnswer[] | undefined;
  /** Whether the user has agreed to lose their changes in Gmail. */
  mayReplaceChanged?: boolean | undefined;
}

type Saved =
  | { ok: true; id: string; messageId?: string | undefined }
  | { ok: false; error: string; isChanged?: boolean };

/**
 * How many drafts are noted per thread. More aren't needed, because nobody answers so many people of one thread
 * separately.
 */
const MAX_NOTED_ANSWERS = 10;

/**
 * Saves one draft per thread at a time. Otherwise two windows that save an answer at the same moment would create two
 * drafts.
 */
const threads = new KeyedQueue();

/**
 * Saves a draft in the user's Gmail, where it waits to be sent. Replaces an earlier draft of the same mail or answer,
 * because the user could send the old one by mistake. Never throws: the result contains the error.
 */
export function saveGmailDraft(
  ctx: Pick<AgentsContext, "config">,
  draft: EmailDraft,
  options: SaveOptions = {},
): Promise<Saved> {
  const save = () => createOrReplaceDraft(ctx, draft, options);
  return draft.threadId ? threads.run(draft.threadId, save) : save();
}

async function createOrReplaceDraft(
  { config }: Pick<AgentsContext, "config">,
  draft: EmailDraft,
  options: SaveOptions,
): Promise<Saved> {
  const { to } = draft;
  if (to.trim() && parseAddressList(to).length === 0) {
    return { ok: false, error: `"${to.trim()}" is not an email address.` };
  }
  try {
    const provider = getMailProvider(config);
    const replaced = await findReplacedDraft(provider, draft, options);
    if (replaced === "changed") {
      return {
        ok: false,
        error: "That draft in Gmail may have been changed since it was saved.",
        isChanged: true,
      };
    }
    const answer = replaced
      ? await provider.updateDraft(replaced.id, draft)
      : await provider.draftReply(draft);
    if ("error" in answer) throw new Error(answer.error);
    const { draftId, messageId } = answer;
    if (draft.threadId) {
      // Only log this failure, because the draft has been saved. If the user saw an error, they would save another
      // draft.
      await noteAnswer(provider, draft.threadId, { draftId, messageId }).catch((error: unknown) =>
        logFailure("coworker.saveGmailDraft", "could not note the draft on its thread", error),
      );
    }
    return { ok: true, id: draftId, messageId };
  } catch (failure) {
    const error = errorMessage(failure);
    log("coworker.saveGmailDraft", `action failed: ${error}`, "error");
    return { ok: false, error };
  }
}

/**
 * Returns the draft in Gmail that this one replaces, or "changed" if the user may have edited it there. Null if there
 * is none. Drafts that the user started in Gmail are never noted here, so they stay.
 */
async function findReplacedDraft(
  provider: MailProvider,
  { threadId, to }: EmailDraft,
  { earlier, former = [], mayReplaceChanged = false }: SaveOptions,
): Promise<DraftInGmail | "changed" | null> {
  const entry = threadId ? ownValue(await readTriage(provider.id), threadId) : undefined;
  const answers = [...(entry?.answers ?? []).toReversed(), ...(entry?.draft ? [entry.draft] : [])];
  const noted = [...former, ...answers];
  for (const known of earlier ? [earlier, ...noted] : noted) {
    const now = await provider.getDraft(known.draftId);
    // Skip a draft that was sent or deleted, or that answers somebody else in the thread.
    if (!now || (known !== earlier && peopleOf(now.to) !== peopleOf(to))) continue;
    const isAsSaved = known.messageId !== undefined && known.messageId === now.messageId;
    return isAsSaved || mayReplaceChanged ? now : "changed";
  }
  return null;
}

function peopleOf(to: string): string {
  const emails = parseAddressList(to).map(({ email }) => email);
  return [...new Set(emails)].sort().join();
}

/**
 * Notes an answer on its thread. If a bulk run wrote that draft, it now counts as the user's, so later bulk runs don't
 * replace it.
 */
function noteAnswer({ id }: MailProvider, threadId: string, answer: SavedAnswer): Promise<void> {
  return patchTriage(id, threadId, ({ draft, answers = [] }) => {
    const others = answers.filter(({ draftId }) => draftId !== answer.draftId);
    return {
      draft: draft?.draftId === answer.draftId ? undefined : draft,
      answers: [...others, answer].slice(-MAX_NOTED_ANSWERS),
    };
  });
}

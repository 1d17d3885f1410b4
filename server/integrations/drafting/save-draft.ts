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
  /** What the same mail was saved as before. */
  earlier?: SavedAnswer | undefined;
  /** The same for a mail without a thread that was written anew since, maybe for somebody else. The newest first. */
  former?: readonly SavedAnswer[] | undefined;
  /** The user has agreed to lose what they changed in Gmail. */
  mayReplaceChanged?: boolean | undefined;
}

type Saved =
  | { ok: true; id: string; messageId?: string | undefined }
  | { ok: false; error: string; isChanged?: boolean };

/** More than anybody answers to different people of one thread. */
const MAX_NOTED_ANSWERS = 10;

/** Two windows that save an answer at the same moment would both find none. */
const threads = new KeyedQueue();

/**
 * Saves a draft in the user's Gmail, where it waits to be sent. It takes the place of an earlier one of the same mail,
 * or of the same answer: the wrong one would be as easily sent. Never fails: the answer says how it went.
 */
export function saveGmailDraft(
  ctx: Pick<AgentsContext, "config">,
  draft: EmailDraft,
  options: SaveOptions = {},
): Promise<Saved> {
  const save = () => saveInTurn(ctx, draft, options);
  return draft.threadId ? threads.run(draft.threadId, save) : save();
}

async function saveInTurn(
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
    const place = await placeFor(provider, draft, options);
    if (place === "changed") {
      return {
        ok: false,
        error: "That draft in Gmail may have been changed since it was saved.",
        isChanged: true,
      };
    }
    const answer = place ? await provider.updateDraft(place.id, draft) : await provider.draftReply(draft);
    if ("error" in answer) throw new Error(answer.error);
    const { draftId, messageId } = answer;
    if (draft.threadId) {
      // The draft is there. Whoever heard of a failure would save another one.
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

/** The draft that this one replaces; null when it is one of its own. What somebody began in Gmail is never noted here. */
async function placeFor(
  provider: MailProvider,
  { threadId, to }: EmailDraft,
  { earlier, former = [], mayReplaceChanged = false }: SaveOptions,
): Promise<DraftInGmail | "changed" | null> {
  const entry = threadId ? ownValue(await readTriage(provider.id), threadId) : undefined;
  const answers = [...(entry?.answers ?? []).toReversed(), ...(entry?.draft ? [entry.draft] : [])];
  const noted = [...former, ...answers];
  for (const known of earlier ? [earlier, ...noted] : noted) {
    const now = await provider.getDraft(known.draftId);
    // Sent or removed, or an answer to somebody else in the thread.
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

/** A bulk run leaves alone from now on what it had written there itself. */
function noteAnswer({ id }: MailProvider, threadId: string, answer: SavedAnswer): Promise<void> {
  return patchTriage(id, threadId, ({ draft, answers = [] }) => {
    const others = answers.filter(({ draftId }) => draftId !== answer.draftId);
    return {
      draft: draft?.draftId === answer.draftId ? undefined : draft,
      answers: [...others, answer].slice(-MAX_NOTED_ANSWERS),
    };
  });
}

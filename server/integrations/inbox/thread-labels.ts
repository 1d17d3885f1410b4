import { ownValue } from "../../../common/json.js";
import type { MarkReadResult } from "../../../common/mail/inbox.js";
import type { AgentsContext } from "../../agents/context.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { mapInParallel } from "../../store/trust/map-in-parallel.js";
import { gmailAnswer, gmailAuthMessage } from "../gmail/gmail-errors.js";
import type { GmailLabel } from "../gmail/gmail-labels.js";
import { getMailProvider, type MailProvider } from "../mail/mail-provider.js";
import { forgetUnreadCount } from "./unread-count.js";

type Context = Pick<AgentsContext, "config">;

const CHANGES_AT_ONCE = 8;
const NEWER_MAIL = "A newer mail has arrived in this thread. Read it first.";
/** Only the newest unread threads are checked. Threads that just got a mail are among them. */
const UNREAD_LOOKED_AT = 100;

export async function listLabels({ config }: Context): Promise<GmailLabel[]> {
  try {
    return await getMailProvider(config).listLabels();
  } catch (error) {
    throw new RpcError("INTERNAL_SERVER_ERROR", gmailAuthMessage(error) ?? errorMessage(error));
  }
}

/**
 * Archives a thread. `latestMessageId` is the newest mail that the user has seen. If there is a newer one, throws and
 * leaves the thread in the inbox.
 */
export async function archiveThread(
  { config }: Context,
  { threadId, latestMessageId }: { threadId: string; latestMessageId?: string | undefined },
): Promise<{ ok: true }> {
  const provider = getMailProvider(config);
  if (latestMessageId) {
    const now = await gmailAnswer(provider.getThreadState(threadId));
    if (now.latestMessageId !== latestMessageId) {
      throw new RpcError("CONFLICT", NEWER_MAIL);
    }
  }
  return changed(await provider.archive(threadId), "Archive failed");
}

export async function setThreadLabels(
  { config }: Context,
  { threadId, ...change }: { threadId: string; add?: string[] | undefined; remove?: string[] | undefined },
): Promise<{ ok: true }> {
  const provider = getMailProvider(config);
  return changed(await provider.setLabels(threadId, change), "Label update failed");
}

function changed(answer: Awaited<ReturnType<MailProvider["setLabels"]>>, usualRefusal: string): { ok: true } {
  forgetUnreadCount();
  if (!answer.ok) throw new RpcError("INTERNAL_SERVER_ERROR", answer.error || usualRefusal);
  return answer;
}

/**
 * Marks threads as read, but not those with a newer mail than the user has seen. `seen` has the id of the newest mail
 * that the user has seen in each thread.
 */
export async function markThreadsRead(
  { config }: Context,
  { threadIds, seen = {} }: { threadIds: readonly string[]; seen?: Record<string, string> | undefined },
): Promise<MarkReadResult> {
  const provider = getMailProvider(config);
  const hasNewer = await findNewerMail(provider, threadIds, seen);
  const answers = await mapInParallel(threadIds, CHANGES_AT_ONCE, async (threadId) => {
    if (hasNewer(threadId)) return [{ threadId, error: NEWER_MAIL }];
    const answer = await provider.setLabels(threadId, { remove: ["UNREAD"] });
    return answer.ok ? [] : [{ threadId, error: answer.error || "Failed to mark as read" }];
  });
  forgetUnreadCount();
  const failed = answers.flat();
  return { marked: threadIds.length - failed.length, failed };
}

/**
 * Returns a function that checks whether a thread has a newer mail than the user has seen. Lists the unread threads
 * only once, and reads only those in `threadIds`, because Gmail's limits count each thread that is read.
 */
async function findNewerMail(
  provider: MailProvider,
  threadIds: readonly string[],
  seen: Record<string, string>,
): Promise<(threadId: string) => boolean> {
  const among = threadIds.filter((threadId) => ownValue(seen, threadId) !== undefined);
  if (among.length === 0) return () => false;
  const unread = await gmailAnswer(
    provider.listThreads({ query: "is:unread", maxResults: UNREAD_LOOKED_AT, among }),
  );
  const newest = new Map(unread.map(({ threadId, latestMessageId }) => [threadId, latestMessageId]));
  return (threadId) => {
    const [known, now] = [ownValue(seen, threadId), newest.get(threadId)];
    return known !== undefined && now !== undefined && now !== known;
  };
}

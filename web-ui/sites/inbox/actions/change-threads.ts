import type { InboxThread } from "../../../../common/mail/inbox.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { longCall, server } from "../../../kit/rpc.js";
import { showToast, type ToastOptions } from "../../../kit/toast-store.js";
import { portionsOf } from "../../../shell/cowork/cowork-cards.js";
import { hideThreads, refreshThreads } from "../list/thread-list.js";

/*
 * Actions that change threads in the mailbox. They continue when the user leaves the screen, and report their result in
 * a notice. `onGone` and `onRead` get the ids of the changed threads.
 */

/** The server accepts at most this many threads in a request. */
const MAX_MARKED_AT_ONCE = 100;

type OnGone = (threadIds: string[]) => void;
type OnRead = OnGone;

/** A thread with the newest mail that the user has seen. Mails that arrived later aren't archived. */
type SeenThread = Pick<InboxThread, "threadId" | "latestMessageId">;

function archive({ threadId, latestMessageId }: SeenThread): Promise<unknown> {
  return server.inbox.archive.mutate({ threadId, latestMessageId: latestMessageId || undefined });
}

export async function archiveThread(thread: SeenThread, onGone: OnGone): Promise<void> {
  const { threadId } = thread;
  try {
    await archive(thread);
  } catch (error) {
    showToast(errorSentence(error, "Archive failed"), "error");
    void refreshThreads();
    return;
  }
  hideThreads([threadId]);
  onGone([threadId]);
  showToast("Archived", "success", undoOptions([threadId]));
  void refreshThreads();
}

export async function archiveThreads(threads: readonly SeenThread[], onGone: OnGone): Promise<void> {
  const done: string[] = [];
  const errors: string[] = [];
  for (const thread of threads) {
    try {
      await archive(thread);
      done.push(thread.threadId);
    } catch (error) {
      errors.push(errorSentence(error, "Archive failed"));
    }
  }
  hideThreads(done);
  onGone(done);
  if (errors.length === 0) showToast(`Archived ${done.length}`, "success", undoOptions(done));
  else {
    const outcome = `Archived ${done.length} of ${threads.length} -- ${errors.length} failed`;
    showToast(`${outcome}: ${errors[0]}`, "error", undoOptions(done));
  }
  await refreshThreads();
}

/**
 * Returns the "Undo" button for the notice about archived threads. Without it, the user couldn't find them again,
 * because no list shows them.
 */
function undoOptions(threadIds: readonly string[]): ToastOptions {
  if (threadIds.length === 0) return {};
  return { actions: [{ label: "Undo", run: () => void unarchive(threadIds) }] };
}

async function unarchive(threadIds: readonly string[]): Promise<void> {
  const failed: string[] = [];
  let reason = "";
  for (const threadId of threadIds) {
    try {
      await server.inbox.setLabels.mutate({ threadId, add: ["INBOX"] });
    } catch (error) {
      failed.push(threadId);
      reason = errorSentence(error, "Undo failed");
    }
  }
  const back = threadIds.length - failed.length;
  if (failed.length === 0)
    showToast(back === 1 ? "Back in the inbox" : `${back} back in the inbox`, "success");
  else {
    const actions = [{ label: "Try again", run: () => void unarchive(failed) }];
    showToast(`${back} of ${threadIds.length} back in the inbox: ${reason}`, "error", { actions });
  }
  await refreshThreads();
}

interface MarkOptions {
  /** Whether to remove the threads from the list, because it shows only unread ones. */
  hides: boolean;
  onRead: OnRead;
}

export async function markThreadRead(thread: SeenThread, { hides, onRead }: MarkOptions): Promise<void> {
  const { threadId } = thread;
  try {
    const { failed } = await markRead([thread]);
    if (failed[0]) showToast(failed[0].error, "error");
    else {
      if (hides) hideThreads([threadId]);
      onRead([threadId]);
      showToast("Marked as read", "success");
    }
  } catch (error) {
    showToast(errorSentence(error, "Couldn't mark as read"), "error");
  }
  void refreshThreads();
}

export async function markThreadsRead(
  threads: readonly SeenThread[],
  { hides, onRead }: MarkOptions,
): Promise<void> {
  try {
    const errors: string[] = [];
    for (const portion of portionsOf(threads, MAX_MARKED_AT_ONCE)) {
      const answer = await markRead(portion);
      const failed = new Set(answer.failed.map(({ threadId }) => threadId));
      const read = portion.map(({ threadId }) => threadId).filter((threadId) => !failed.has(threadId));
      if (hides) hideThreads(read);
      onRead(read);
      errors.push(...answer.failed.map(({ error }) => error));
    }
    const marked = threads.length - errors.length;
    if (errors.length === 0) showToast(`Marked ${marked} as read`, "success");
    else {
      const outcome = `Marked ${marked} of ${threads.length} as read -- ${errors.length} failed`;
      showToast(`${outcome}: ${errors[0]}`, "error");
    }
  } catch (error) {
    showToast(errorSentence(error, "Couldn't mark all as read"), "error");
  }
  await refreshThreads();
}

function markRead(threads: readonly SeenThread[]) {
  const threadIds = threads.map(({ threadId }) => threadId);
  const known = threads.filter(({ latestMessageId }) => latestMessageId);
  const seen = Object.fromEntries(known.map(({ threadId, latestMessageId }) => [threadId, latestMessageId]));
  return server.inbox.markRead.mutate({ threadIds, seen }, longCall);
}

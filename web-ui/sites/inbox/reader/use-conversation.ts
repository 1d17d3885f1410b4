import { skipToken } from "@tanstack/react-query";
import { useEffect } from "react";
import type { InboxThread } from "../../../../common/mail/inbox.js";
import { largeAnswer, rpc } from "../../../kit/rpc.js";
import { newerThread } from "../inbox-view.js";
import { refreshThreads } from "../list/thread-list.js";

const FRESH_MS = 60_000;

/**
 * The ids of mails for which the list was read again. This is done only once for each mail, because Gmail's own list
 * may lag behind.
 */
const askedFor = new Set<string>();

/**
 * Returns the mails of the open thread, and the thread with the newest of them. The list and the reader are read at
 * different times, so either can know a newer mail.
 */
export function useConversation(listed: InboxThread | undefined) {
  const conversation = rpc.inbox.thread.useQuery(
    listed ? { threadId: listed.threadId } : skipToken,
    // Read a whole thread as rarely as possible, because no other request uses up so much of Google's limit.
    { trpc: largeAnswer, retry: false, staleTime: FRESH_MS },
  );
  const { data, refetch } = conversation;
  const thread = listed && newerThread(listed, data);
  const hasNewer = thread !== listed;
  const newestId = thread?.latestMessageId;
  useEffect(() => {
    if (!hasNewer || !newestId || askedFor.has(newestId)) return;
    askedFor.add(newestId);
    void refreshThreads();
  }, [hasNewer, newestId]);
  const isOutdated = data?.messages.every(({ messageId }) => messageId !== newestId) ?? false;
  useEffect(() => {
    // Read the thread again if the list knows a newer mail. A thread without messages couldn't be read, so don't try
    // again.
    if (isOutdated && data?.messages.length) void refetch();
  }, [isOutdated, data?.messages.length, refetch]);
  return { conversation, thread };
}

export type Conversation = ReturnType<typeof useConversation>["conversation"];

import { skipToken } from "@tanstack/react-query";
import { useEffect } from "react";
import type { InboxThread } from "../../../../common/mail/inbox.js";
import { largeAnswer, rpc } from "../../../kit/rpc.js";
import { newerRow } from "../inbox-view.js";
import { refreshThreads } from "../list/thread-list.js";

const FRESH_MS = 60_000;

/** The mails for which the list was read again. Gmail's own list may lag behind, and is not asked for ever. */
const askedFor = new Set<string>();

/** The mails of the open thread, and its row by the newest of them: list and reader are read at different times. */
export function useConversation(listed: InboxThread | undefined) {
  const conversation = rpc.inbox.thread.useQuery(
    listed ? { threadId: listed.threadId } : skipToken,
    // A whole thread is the dearest question to Google.
    { trpc: largeAnswer, retry: false, staleTime: FRESH_MS },
  );
  const { data, refetch } = conversation;
  const thread = listed && newerRow(listed, data);
  const hasNewer = thread !== listed;
  const newestId = thread?.latestMessageId;
  useEffect(() => {
    if (!hasNewer || !newestId || askedFor.has(newestId)) return;
    askedFor.add(newestId);
    void refreshThreads();
  }, [hasNewer, newestId]);
  const isOutdated = data?.messages.every(({ messageId }) => messageId !== newestId) ?? false;
  useEffect(() => {
    // The list has heard of a newer mail. What can't be read as a whole has no messages, and is not tried again.
    if (isOutdated && data?.messages.length) void refetch();
  }, [isOutdated, data?.messages.length, refetch]);
  return { conversation, thread };
}

export type Conversation = ReturnType<typeof useConversation>["conversation"];

/*
 * Requests the body of one message and shows the list's snippet until it arrives. Results are
 * cached by message id and never become stale. A failed request shows a toast and isn't repeated
 * by the query itself; a changed `listReadAt` starts the next attempt.
 */
import { skipToken, useQuery } from "@tanstack/react-query";
import { useEffect, useRef } from "react";
import type { InboxThread } from "../../../../common/mail/inbox.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Spinner } from "../../../kit/loading.js";
import { byItself, server } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { AttachedFiles } from "./attached-files.js";
import { type ImageConsent, MailText } from "./mail-text.js";

interface SingleMessageProps {
  thread: InboxThread;
  /** When the list was last read. When this changes, a message that couldn't be read is requested again. */
  listReadAt: number;
  images: ImageConsent;
}

/** Shows only the newest message, for threads that can't be read as a whole. */
export function SingleMessage({ thread, listReadAt, images }: SingleMessageProps) {
  const { threadId, messageId, snippet, subject } = thread;
  const { data, isError, isFetching, refetch } = useQuery({
    queryKey: ["mail body", messageId],
    queryFn: messageId ? () => readBody(messageId) : skipToken,
    staleTime: Number.POSITIVE_INFINITY,
    retry: false,
    retryOnMount: false,
  });
  // Starts with the current value, so that mounting doesn't cause a second request.
  const triedAt = useRef(listReadAt);
  useEffect(() => {
    if (triedAt.current === listReadAt) return;
    // Recorded even if nothing has failed yet. Otherwise, a request that fails after the list was
    // read again would be repeated at once, because a change of `isError` also runs this effect.
    triedAt.current = listReadAt;
    if (isError) void refetch();
  }, [listReadAt, isError, refetch]);
  // An empty body falls through to the snippet, even after a successful request.
  const text =
    data?.body || snippet || (isError ? "This message could not be read." : "No preview available.");
  return (
    <div className="flex flex-col gap-2">
      {data && <AttachedFiles threadId={threadId} files={data.attachments} />}
      {data ? (
        <MailText content={data} text={text} title={subject} images={images} />
      ) : (
        <p className="whitespace-pre-wrap wrap-anywhere">{text}</p>
      )}
      {!data && isFetching && (
        <p className="flex items-center gap-2 text-muted">
          <Spinner /> Loading the full message...
        </p>
      )}
      {data && !data.html && data.body === "" && (
        <p className="text-label text-muted">This message could not be displayed in text form.</p>
      )}
    </div>
  );
}

async function readBody(messageId: string) {
  try {
    return { ...(await server.inbox.body.mutate({ messageId }, byItself)), messageId };
  } catch (error) {
    showToast(errorSentence(error, "Couldn't load this email"), "error");
    // Thrown again so that the query notices the failure. Without it, `isError` would stay false
    // and the effect above would never ask again.
    throw error;
  }
}

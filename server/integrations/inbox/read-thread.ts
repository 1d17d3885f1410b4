/*
 * Reads a single thread, the body of one message, or the task that a thread asks for. All three go
 * through the configured mail provider, but they report its errors differently: `readThread`
 * passes them on beside the messages, `readBody` throws, and `inferTask` returns them as a value.
 * Drafts are removed before messages are shown or used to infer a task.
 */
import { ownValue } from "../../../common/json.js";
import type { InboxThread, MailBody, TaskInference } from "../../../common/mail/inbox.js";
import type { AgentsContext } from "../../agents/context.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { getMailProvider, type ThreadMessage } from "../mail/mail-provider.js";
import { inferTaskFromThread } from "./infer-task.js";
import { withProject } from "./list-threads.js";
import { readTriage } from "./triage.js";

type Context = Pick<AgentsContext, "config">;

/** Removes drafts, because they look like answers that were sent. Keeps them if the thread has nothing else. */
export function withoutDrafts(messages: readonly ThreadMessage[]): ThreadMessage[] {
  const written = messages.filter(({ labels }) => !labels.includes("DRAFT"));
  // A draft beside a sent mail is dropped, but a thread with one draft returns that draft.
  return written.length > 0 ? written : [...messages];
}

interface ReadThread {
  /** Oldest first. */
  messages: ThreadMessage[];
  /** The thread's current row for the inbox, because the page may show an older one. */
  thread: InboxThread | null;
  error?: string;
}

export async function readThread(
  { config, registry }: Pick<AgentsContext, "config" | "registry">,
  { threadId }: { threadId: string },
): Promise<ReadThread> {
  const provider = getMailProvider(config);
  const { messages, summary, ...answer } = await provider.getThreadMessages(threadId);
  // Without a newest message there is no row, and neither projects nor triage are read.
  const thread = summary?.latestMessageId
    ? withProject(summary, {
        accountEmail: await provider.accountEmail().catch(() => ""),
        projects: await registry.listWithSlugs(),
        triage: ownValue(await readTriage(provider.id), threadId),
      })
    : null;
  return { messages: withoutDrafts(messages), thread, ...answer };
}

export async function readBody({ config }: Context, { messageId }: { messageId: string }): Promise<MailBody> {
  const { error, ...body } = await getMailProvider(config).getThreadBody(messageId);
  if (error) throw new RpcError("INTERNAL_SERVER_ERROR", error);
  return body;
}

/**
 * Callers can check `inference` for null: only then is there an `error`.
 */
export type InferredTask = { inference: TaskInference } | { inference: null; error: string };

export async function inferTask(
  { config }: Context,
  { threadId, subject = "" }: { threadId: string; subject?: string | undefined },
): Promise<InferredTask> {
  const { messages: all, error: unread } = await getMailProvider(config).getThreadMessages(threadId);
  const messages = withoutDrafts(all);
  // Comes before the check for an empty thread, so that a failed read shows its own error instead
  // of "no readable messages".
  if (unread) return { inference: null, error: unread };
  if (messages.length === 0) return { inference: null, error: "That thread has no readable messages." };
  // Only failures of the inference become a value here. If `getThreadMessages` rejects, so does
  // this function.
  try {
    const inference = await inferTaskFromThread(subject, messages);
    return inference
      ? { inference }
      : { inference, error: "Could not work out what this thread is asking for." };
  } catch (error) {
    return { inference: null, error: errorMessage(error) || "Could not read the thread." };
  }
}

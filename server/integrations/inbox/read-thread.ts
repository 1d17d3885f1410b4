import type { MailBody, TaskInference } from "../../../common/mail/inbox.js";
import type { AgentsContext } from "../../agents/context.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { getMailProvider, type ThreadMessage } from "../mail/mail-provider.js";
import { inferTaskFromThread } from "./infer-task.js";

type Context = Pick<AgentsContext, "config">;

/** Drafts look like answers that were sent, so only a thread without any mail shows them. */
export function withoutDrafts(messages: readonly ThreadMessage[]): ThreadMessage[] {
  const written = messages.filter(({ labels }) => !labels.includes("DRAFT"));
  return written.length > 0 ? written : [...messages];
}

/** Oldest first. */
export async function readThread(
  { config }: Context,
  { threadId }: { threadId: string },
): Promise<{ messages: ThreadMessage[]; error?: string }> {
  const { messages, ...answer } = await getMailProvider(config).getThreadMessages(threadId);
  return { messages: withoutDrafts(messages), ...answer };
}

export async function readBody({ config }: Context, { messageId }: { messageId: string }): Promise<MailBody> {
  const { error, ...body } = await getMailProvider(config).getThreadBody(messageId);
  if (error) throw new RpcError("INTERNAL_SERVER_ERROR", error);
  return body;
}

export type InferredTask = { inference: TaskInference } | { inference: null; error: string };

export async function inferTask(
  ctx: Context,
  { threadId, subject = "" }: { threadId: string; subject?: string | undefined },
): Promise<InferredTask> {
  const { messages, error: unread } = await readThread(ctx, { threadId });
  if (unread) return { inference: null, error: unread };
  if (messages.length === 0) return { inference: null, error: "That thread has no readable messages." };
  try {
    const inference = await inferTaskFromThread(subject, messages);
    return inference
      ? { inference }
      : { inference, error: "Could not work out what this thread is asking for." };
  } catch (error) {
    return { inference: null, error: errorMessage(error) || "Could not read the thread." };
  }
}

import type { TriageEntry } from "../../../../common/mail/inbox.js";
import type { ProjectWithSlug } from "../../../store/projects/project-registry.js";
import { loadCustomerKnowledge } from "../../drafting/customer-knowledge.js";
import { generateEmailDraft } from "../../drafting/generate-draft.js";
import { replySubject } from "../../gmail/mail-text.js";
import type { ThreadMessage } from "../../mail/mail-provider.js";
import { haveAllSeen, isKnownClient } from "../known-client.js";
import { stripQuotedText } from "../quoted-text.js";
import { draftBodyHash, patchTriage } from "../triage.js";
import { type BulkRun, type BulkThread, isOwn } from "./bulk-thread.js";

const MAX_MESSAGES = 12;
const MAX_BODY_CHARACTERS = 4_000;

/** Drafts an answer in the thread. Leaves alone what the user has written there. */
export async function draftStep(run: BulkRun, thread: BulkThread, project: ProjectWithSlug): Promise<void> {
  const { item, last, messages } = thread;
  const { threadId, subject } = item;
  if (!(await findDraftTarget(run, thread, thread.draftMessageIds))) return;

  const { answerTo: to } = last;
  const isClient = isKnownClient(to, project);
  const knowledge = isClient ? await loadCustomerKnowledge(run.ctx, [project.slug], subject) : "";
  // If the recipients aren't clients, only use mails that they have seen. Anybody can write into a thread, and the
  // answer must not reveal its earlier mails to them.
  const known = messages.filter((message) => isClient || message === last || haveAllSeen(to, message));
  const threading = threadingOf(last);
  const answer = await generateEmailDraft(run.ctx, {
    mode: "reply",
    threadId,
    messageId: last.messageId,
    to,
    instruction: "Reply to the latest message in the thread.",
    tone: "professional",
    customerContext: knowledge,
    threadMessages: known.slice(-MAX_MESSAGES).map((message) => ({
      from: message.from,
      receivedAt: message.receivedAt,
      body: stripQuotedText(message.body).slice(0, MAX_BODY_CHARACTERS),
      attachments: message.attachments.map(({ filename }) => filename),
      fromMe: isOwn(run, message),
    })),
    ...threading,
  });
  if (!answer) throw new Error("Could not read the model's draft");

  // Check the thread again, because the user may have answered or edited drafts while the agent was writing.
  const now = await run.provider.getThreadState(threadId);
  if (now.lastFromMe) {
    item.skipped = "Last message is yours";
    run.report(`${threadId}: skipped, last message is yours`);
    return;
  }
  if (!messages.some(({ messageId }) => messageId === now.latestMessageId)) {
    item.skipped = "A newer mail has arrived";
    run.report(`${threadId}: skipped, a newer mail has come`);
    return;
  }
  const target = await findDraftTarget(run, thread, now.draftMessageIds);
  if (!target) return;
  const { body, bodyHtml } = answer;
  const draft = { threadId, to, subject: replySubject(subject), body, bodyHtml, ...threading };
  const saved = target.draftId
    ? await run.provider.updateDraft(target.draftId, draft)
    : await run.provider.draftReply(draft);
  if ("error" in saved || !saved.draftId) {
    throw new Error(("error" in saved && saved.error) || "Gmail returned no draft id");
  }
  const { draftId, messageId } = saved;
  item.draft = { draftId, replaced: target.draftId !== null, needsConfirm: body.includes("[to confirm]") };
  run.report(`${threadId}: drafted${target.draftId ? " (replaced)" : ""}`);
  await patchTriage(run.provider.id, threadId, {
    draft: { draftId, bodyHash: draftBodyHash(body), ...(messageId && { messageId }) },
  });
}

/**
 * Returns the draft of an earlier run that may be replaced, or a null id if a new one may be created. Null if the
 * thread has a draft that the user wrote or edited.
 */
async function findDraftTarget(
  { provider, report }: BulkRun,
  { item, triage }: BulkThread,
  draftMessageIds: readonly string[],
): Promise<{ draftId: string | null } | null> {
  const own = triage?.draft;
  const earlier = own ? await provider.getDraft(own.draftId) : null;
  if (own && earlier && isEdited(own, earlier)) {
    item.skipped = "You edited the earlier draft";
    report(`${item.threadId}: left your edited draft alone`);
    return null;
  }
  if (draftMessageIds.some((id) => id !== earlier?.messageId)) {
    item.skipped = "Thread already has a draft";
    report(`${item.threadId}: thread already has a draft`);
    return null;
  }
  return { draftId: earlier?.id ?? null };
}

function isEdited(
  own: NonNullable<TriageEntry["draft"]>,
  now: { messageId?: string; body: string },
): boolean {
  return own.messageId ? own.messageId !== now.messageId : own.bodyHash !== draftBodyHash(now.body);
}

function threadingOf({ messageIdHeader: id, references }: ThreadMessage) {
  return { inReplyTo: id, references: [references, id].filter(Boolean).join(" ") || undefined };
}

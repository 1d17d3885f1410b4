/*
 * Works through the selected threads a few at a time: it opens each one, skips those that need no
 * answer, finds the project, then drafts a reply and creates a card. One mutable item per thread
 * collects the results of all steps, and errors are written to it instead of ending the run. Cards
 * are started only after every thread is done, because that step must see all new cards together.
 */
import {
  BULK_DRAFT_MAX_THREADS,
  type BulkDraftItem,
  type BulkDraftRequest,
} from "../../../../common/mail/bulk-draft.js";
import type { TriageEntry } from "../../../../common/mail/inbox.js";
import { errorMessage } from "../../../lib/log.js";
import { mapInParallel } from "../../../store/trust/map-in-parallel.js";
import { stripQuotedText } from "../quoted-text.js";
import { readTriageToChange } from "../triage.js";
import { isAutomatedMessage } from "./automated-mail.js";
import { type BulkRun, type BulkThread, isOwn, sortByDate } from "./bulk-thread.js";
import { cardStep } from "./card-step.js";
import { draftStep } from "./draft-step.js";
import { matchStep } from "./match-step.js";
import { startStep } from "./start-step.js";

const THREADS_AT_ONCE = 3;

/**
 * Drafts answers to many threads, and creates cards for those that ask for work. If one thread fails, the others
 * continue.
 */
export async function runBulkDraft(
  run: BulkRun,
  request: BulkDraftRequest,
): Promise<{ items: BulkDraftItem[] }> {
  // Without this, a thread that was selected twice could be worked on twice at the same time, with
  // two drafts or cards as the result.
  const threadIds = [...new Set(request.threadIds)];
  if (threadIds.length === 0) throw new Error("No threads selected");
  if (threadIds.length > BULK_DRAFT_MAX_THREADS) {
    const limit = BULK_DRAFT_MAX_THREADS;
    throw new Error(`Too many threads: ${threadIds.length} selected, the limit is ${limit}`);
  }
  // Read once for the whole run, so each thread works with the entry as it was at the beginning.
  const triage = new Map(Object.entries(await readTriageToChange(run.provider.id)));
  const items = await mapInParallel(threadIds, THREADS_AT_ONCE, async (threadId) => {
    const item: BulkDraftItem = { threadId, subject: "" };
    // The item exists before any work begins, so a thread that can't even be opened still appears
    // in the result with its error.
    await step(run, item, "failed", () => workThread(run, item, triage.get(threadId)));
    return item;
  });
  await startStep(run, items, request);
  return { items };
}

async function workThread(run: BulkRun, item: BulkDraftItem, triage: TriageEntry | undefined): Promise<void> {
  const thread = await openThread(run, item, triage);
  const { last } = thread;
  item.subject = last.subject;
  const skip = (reason: string, line: string) => {
    item.skipped = reason;
    run.report(`${item.threadId}: skipped, ${line}`);
  };
  // These checks come before the match, which may have to ask a model.
  if (isAutomatedMessage(last.headers, last.from)) return skip("Automated sender", "automated sender");
  if (isOwn(run, last)) return skip("Last message is yours", "last message is yours");
  // A mail that only quotes older text counts as new if it brings a file or a picture.
  if (!stripQuotedText(last.body) && last.attachments.length + last.inlineImages.length === 0) {
    return skip("Nothing new in the last message", "nothing new in the last message");
  }
  const project = await matchStep(run, thread);
  if (!project) return;
  // Each step catches its own failure, so a failed draft doesn't prevent the card. The draft must
  // have finished before the card step begins.
  await step(run, item, "draft failed", () => draftStep(run, thread, project));
  await step(run, item, "card failed", () => cardStep(run, thread, project));
}

async function openThread(
  { provider }: BulkRun,
  item: BulkDraftItem,
  triage: TriageEntry | undefined,
): Promise<BulkThread> {
  const { messages, error } = await provider.getThreadMessages(item.threadId);
  if (error) throw new Error(error);
  const isDraft = ({ labels }: (typeof messages)[number]) => labels.includes("DRAFT");
  // Drafts are kept out of the messages, so `last` is a mail that was really sent or received.
  // Their ids are passed on separately, because the draft step must notice what the user has begun
  // to write.
  const written = sortByDate(messages.filter((message) => !isDraft(message)));
  const last = written.at(-1);
  if (!last) throw new Error("Thread has no sent or received messages");
  const draftMessageIds = messages.filter(isDraft).map(({ messageId }) => messageId);
  return { item, messages: written, last, draftMessageIds, triage };
}

/** Runs one step. If it fails, adds the error to the item, after any earlier one. */
async function step(
  { report }: BulkRun,
  item: BulkDraftItem,
  what: string,
  work: () => Promise<void>,
): Promise<void> {
  try {
    await work();
  } catch (error) {
    const message = errorMessage(error);
    // If the draft fails with "A" and the card with "B", the item's error reads "A; B".
    item.error = item.error ? `${item.error}; ${message}` : message;
    report(`${item.threadId}: ${what}, ${message}`);
  }
}

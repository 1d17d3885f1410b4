/*
 * Gives a mail thread a card in its project when the mails ask for work. It looks for an existing
 * card first, then lets the inference decide whether there is a task, and only then converts the
 * thread. The outcome goes into the shared `item`, whose `card.created` flag later tells the start
 * step which cards are new.
 */
import { mergeCardDefaults } from "../../../../common/card-defaults.js";
import { effortSchema, isolationSchema } from "../../../../common/records/board.js";
import type { ProjectWithSlug } from "../../../store/projects/project-registry.js";
import { convertThreadToCard } from "../convert-thread.js";
import { inferTaskFromThread } from "../infer-task.js";
import { stripQuotedText } from "../quoted-text.js";
import type { BulkRun, BulkThread } from "./bulk-thread.js";

const MAX_SUMMARY_CHARACTERS = 500;

/** Creates a card if the thread asks for work and has no card yet. */
export async function cardStep(run: BulkRun, thread: BulkThread, project: ProjectWithSlug): Promise<void> {
  const { item, messages, last, triage } = thread;
  const { threadId, subject } = item;
  // This comes before the inference, so that a repeated run neither asks again nor creates a
  // second card.
  const known = await cardOfThread(run, thread, project.slug);
  if (known) {
    item.card = { ...known, created: false, started: false, startPending: false };
    run.report(`${threadId}: card already exists`);
    return;
  }
  // An entry can be marked as converted without naming a card. If it does name one that has since
  // left its board, the thread passes this check and gets a new card.
  if (triage?.converted && !triage.card) {
    item.note = "Already converted to a card";
    run.report(`${threadId}: already converted to a card`);
    return;
  }
  const inference = await inferTaskFromThread(subject, messages);
  // A thread that only needs a reply ends here without a card, a note or a report.
  if (!inference || inference.type === "reply") return;
  const { cardId, slug, title } = await convertThreadToCard(run.ctx, {
    threadId,
    messageId: last.messageId,
    projectSlug: project.slug,
    from: last.from,
    subject: last.subject,
    snippet: last.body,
    ...(last.receivedAt && { receivedAt: last.receivedAt }),
    actionType: "task",
    actionDescription: inference.task,
    summary: stripQuotedText(last.body).slice(0, MAX_SUMMARY_CHARACTERS),
    ...cardSettings(run, project),
  });
  item.card = { slug, cardId, title, created: true, started: false, startPending: false };
  run.report(`${threadId}: card created`);
}

/**
 * Finds the thread's card in the triage file or on the board. Null if there is none. The triage file lacks cards from
 * other machines, and those that a server created just before it was killed.
 */
async function cardOfThread(
  { ctx }: BulkRun,
  { item, triage }: BulkThread,
  slug: string,
): Promise<{ slug: string; cardId: string; title: string } | null> {
  const noted = triage?.card;
  // Looks on the board that the entry names, which may belong to another project than the one
  // matched now.
  if (noted && (await (await ctx.getBoardManager(noted.slug)).getCard(noted.cardId))) return noted;
  const cards = await (await ctx.getBoardManager(slug)).getCards();
  const card = cards.find(({ sourceEmail }) => sourceEmail?.threadId === item.threadId);
  return card ? { slug, cardId: card.id, title: card.title } : null;
}

function cardSettings({ ctx }: BulkRun, { cardDefaults }: ProjectWithSlug) {
  const { model, autoReview, autoCommit, skerrow, ...defaults } = mergeCardDefaults(
    cardDefaults,
    ctx.config.cardDefaults,
  );
  // An `effort` or `isolation` that fails its schema becomes undefined instead of throwing. The
  // conversion drops undefined settings, so the card is created without them.
  return {
    ...(model && { model }),
    effort: effortSchema.safeParse(defaults.effort).data,
    isolation: isolationSchema.safeParse(defaults.isolation).data,
    autoReview,
    autoCommit,
    skerrow,
  };
}

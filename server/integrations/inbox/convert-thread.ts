import { quoteLines } from "../../../common/outside/quote.js";
import type { Card } from "../../../common/records/board.js";
import { DONE_COLUMN } from "../../../common/records/columns.js";
import { type CardMakerContext, createCard } from "../../agents/cards/create-card.js";
import { beforeServerStops } from "../../lib/process/until-server-stops.js";
import { getCardAssetsDir } from "../../store/paths.js";
import { buildEmailCardDraft, type EmailAction } from "../gmail/email-card.js";
import { labelImported } from "../gmail/gmail-procedures.js";
import { getMailProvider } from "../mail/mail-provider.js";
import { imagesOf, readImages, saveInlineImages } from "./inline-images.js";
import { noteMailCard } from "./note-mail-card.js";

type CardSettings = Pick<
  Card,
  "model" | "effort" | "autoReview" | "autoCommit" | "dangerouslySkipPermissions"
>;

export interface ConvertToTaskInput extends Partial<CardSettings> {
  threadId: string;
  /** The message to quote. Defaults to the thread's first one. */
  messageId?: string;
  projectSlug: string;
  from: string;
  subject: string;
  snippet: string;
  receivedAt?: string;
  dnaRepoPath?: string;
  actionType?: EmailAction["actionType"];
  actionDescription?: string;
  repos?: string[];
  isolation?: Card["isolation"];
  baseRef?: string;
  /** A setting of a retired tool. It is only passed on to the card. */
  skerrow?: boolean;
  /** The beginning of the mail, added to the prompt. */
  summary?: string;
}

export interface ConvertedThread {
  cardId: string;
  slug: string;
  title: string;
  /** How many pictures of the mail were saved. */
  images: number;
}

const ONLY_BEGINNING =
  "This is only how the email begins: the rest, and its files, could not be read. Ask for them first.";

/**
 * Creates a card for a mail thread in the project's backlog. If the mail can't be read, uses what the inbox shows of
 * it.
 */
export async function convertThreadToCard(
  ctx: CardMakerContext,
  input: ConvertToTaskInput,
): Promise<ConvertedThread> {
  const { projectSlug: slug, threadId, messageId = threadId, from, subject, snippet, receivedAt } = input;
  const provider = getMailProvider(ctx.config);
  const { body, inlineImages, attachments, error } = await provider.getThreadBody(messageId);
  const images = imagesOf({ inlineImages, attachments });
  const pictures = await readImages(images, (id) => provider.getAttachmentBytes(messageId, id));
  const isSaved = (id: string) => pictures.some(({ attachmentId }) => attachmentId === id);
  const mail = {
    messageId,
    threadId,
    from,
    subject,
    snippet,
    body: body || snippet,
    ...(receivedAt && { receivedAt }),
    attachments: attachments.filter(({ attachmentId }) => !isSaved(attachmentId)),
  };
  const draft = buildEmailCardDraft(mail, actionOf(input), {
    importedAt: new Date().toISOString(),
    imageCount: pictures.length,
  });
  const summary = input.summary?.trim();
  const prompt = [
    draft.prompt,
    ...(summary ? [`Summary:\n${quoteLines(summary).join("\n")}`] : []),
    ...(error ? [ONLY_BEGINNING] : []),
  ].join("\n\n");
  const finished = await countFinished(ctx, slug, messageId);
  const card = await createCard(ctx, {
    slug,
    origin: "mail",
    // The key must be the same if the user converts the mail in two windows, or again because the response got lost.
    // Otherwise there would be two cards.
    wish: [`mail ${slug} ${messageId} ${prompt}`, ...(finished > 0 ? [finished] : [])].join(" after "),
    card: {
      title: draft.title,
      prompt,
      sourceEmail: draft.sourceEmail,
      ...settingsOf(input),
    },
    // Save the pictures too, because the card's prompt mentions them.
    complete: async ({ id }) => {
      await saveInlineImages(getCardAssetsDir(slug, id), pictures);
      return undefined;
    },
  });
  // Label the thread, so that the import of unread mails skips it, on other machines too. Don't wait for this, because
  // Gmail may take a minute. Failures are logged.
  void beforeServerStops(labelImported({ threadIds: [threadId] }));
  const made = { slug, cardId: card.id, title: draft.title };
  await noteMailCard(ctx, threadId, made);
  return { ...made, images: pictures.length };
}

/** Counts the mail's cards in Done. If the user converts the mail again after that, they want a new card. */
async function countFinished(
  { getBoardManager }: Pick<CardMakerContext, "getBoardManager">,
  slug: string,
  messageId: string,
): Promise<number> {
  const done = await (await getBoardManager(slug)).getCards(DONE_COLUMN);
  return done.filter(({ sourceEmail }) => sourceEmail?.messageId === messageId).length;
}

function actionOf({ actionType, actionDescription = "" }: ConvertToTaskInput): EmailAction | null {
  const description = actionDescription.trim();
  return actionType && description ? { actionType, actionDescription: description } : null;
}

function settingsOf(input: ConvertToTaskInput): Partial<Card> {
  const { model, effort, autoReview, autoCommit, dangerouslySkipPermissions } = input;
  const { isolation, baseRef, repos, dnaRepoPath, skerrow } = input;
  const work = { model, effort, autoReview, autoCommit, dangerouslySkipPermissions };
  const given = { ...work, isolation, baseRef, repos, skerrow, dnaRepoPath: dnaRepoPath || undefined };
  return Object.fromEntries(Object.entries(given).filter(([, value]) => value !== undefined));
}

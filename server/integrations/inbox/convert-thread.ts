import { quoteLines } from "../../../common/outside/quote.js";
import type { Card } from "../../../common/records/board.js";
import { DONE_COLUMN } from "../../../common/records/columns.js";
import { type CardMakerContext, createCard } from "../../agents/cards/create-card.js";
import { beforeServerStops } from "../../lib/process/until-server-stops.js";
import { getCardAssetsDir } from "../../store/paths.js";
import { buildEmailCardDraft, type EmailAction } from "../gmail/email-card.js";
import { labelImported } from "../gmail/gmail-procedures.js";
import { getMailProvider } from "../mail/mail-provider.js";
import { readInlineImages, saveInlineImages } from "./inline-images.js";
import { noteMailCard } from "./note-mail-card.js";

type CardSettings = Pick<
  Card,
  "model" | "effort" | "autoReview" | "autoCommit" | "dangerouslySkipPermissions"
>;

export interface ConvertToTaskInput extends Partial<CardSettings> {
  threadId: string;
  /** The message to quote. */
  messageId?: string;
  /** Or its id. */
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
  /** Belongs to a retired tool: carried along. */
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

/** Makes a card of a mail thread in the project's backlog. Without its mail it is made from what the row says. */
export async function convertThreadToCard(
  ctx: CardMakerContext,
  input: ConvertToTaskInput,
): Promise<ConvertedThread> {
  const { threadId, messageId = threadId, from, subject, snippet, receivedAt } = input;
  const provider = getMailProvider(ctx.config);
  const known = await ctx.registry.resolveSlug(input.projectSlug);
  const slug = known ?? input.projectSlug;
  const { body, inlineImages, attachments, error } = await provider.getThreadBody(messageId);
  const pictures = await readInlineImages(inlineImages, (id) => provider.getAttachmentBytes(messageId, id));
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
  const finished = known ? await countFinished(ctx, known, messageId) : 0;
  const card = await createCard(ctx, {
    slug,
    origin: "mail",
    // Pressed in two windows, or once more after a lost answer, it is the same one.
    wish: [`mail ${slug} ${messageId} ${prompt}`, ...(finished > 0 ? [finished] : [])].join(" after "),
    card: {
      title: draft.title,
      prompt,
      sourceEmail: draft.sourceEmail,
      ...settingsOf(input),
    },
    // Its prompt speaks of them.
    complete: async ({ id }) => {
      await saveInlineImages(getCardAssetsDir(slug, id), pictures);
      return undefined;
    },
  });
  // By that the import of unread mails knows it, on other machines too. What goes wrong there is logged. Nobody waits for it,
  // since Gmail can ask for a minute's patience.
  void beforeServerStops(labelImported({ threadIds: [threadId] }));
  const made = { slug, cardId: card.id, title: draft.title };
  await noteMailCard(ctx, threadId, made);
  return { ...made, images: pictures.length };
}

/** Whoever asks again once a mail's card is done wants another one. */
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

import type { Card, Column } from "../../../common/records/board.js";
import type { AgentsContext } from "../../agents/context.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { CardInput } from "../../store/board/board-store.js";
import { getCardAssetsDir } from "../../store/paths.js";
import { buildEmailCardDraft, type EmailAction } from "../gmail/email-card.js";
import { getMailProvider } from "../mail/mail-provider.js";
import { defaultBaseRef } from "./default-base-ref.js";
import { saveInlineImages } from "./inline-images.js";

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
  /** Added to the prompt. */
  summary?: string;
}

export interface ConvertedThread {
  cardId: string;
  slug: string;
  title: string;
  /** How many pictures of the mail were saved. */
  images: number;
}

/** Makes a card of a mail thread in the project's backlog. Without its mail it is made from what the row says. */
export async function convertThreadToCard(
  ctx: Pick<AgentsContext, "config" | "registry" | "getBoardManager">,
  input: ConvertToTaskInput,
): Promise<ConvertedThread> {
  const { threadId, messageId = threadId, from, subject, snippet, receivedAt } = input;
  const provider = getMailProvider(ctx.config);
  const slug = (await ctx.registry.resolveSlug(input.projectSlug)) ?? input.projectSlug;
  const board = await ctx.getBoardManager(slug);
  const column = backlogOf(await board.getColumns());
  if (!column) throw new RpcError("PRECONDITION_FAILED", "That project has no columns.");

  const { body, inlineImages = [] } = await provider.getThreadBody(messageId);
  const draft = buildEmailCardDraft(
    { messageId, threadId, from, subject, snippet, body: body || snippet, ...(receivedAt && { receivedAt }) },
    actionOf(input),
    {
      importedAt: new Date().toISOString(),
      imageCount: inlineImages.filter(({ attachmentId }) => attachmentId).length,
    },
  );
  const summary = input.summary?.trim();
  const card = await board.createCard({
    title: draft.title,
    prompt: summary ? `${draft.prompt}\n\nSummary:\n${summary}` : draft.prompt,
    columnId: column.id,
    isolation: input.isolation ?? "worktree",
    baseRef: input.baseRef?.trim() || (await defaultBaseRef(ctx, slug)),
    sourceEmail: draft.sourceEmail,
    ...(input.repos?.length && { repos: input.repos }),
    ...settingsOf(input),
  });
  const { dnaRepoPath, skerrow } = input;
  const later = { ...(dnaRepoPath && { dnaRepoPath }), ...(skerrow !== undefined && { skerrow }) };
  if (Object.keys(later).length > 0) await board.updateCard(card.id, later).catch(() => undefined);
  const images = await saveInlineImages(getCardAssetsDir(slug, card.id), inlineImages, (id) =>
    provider.getAttachmentBytes(messageId, id),
  ).catch(() => []);
  return { cardId: card.id, slug, title: draft.title, images: images.length };
}

function backlogOf(columns: readonly Readonly<Column>[]): Readonly<Column> | undefined {
  const inOrder = columns.toSorted((a, b) => a.position - b.position);
  return inOrder.find(({ title }) => title.toLowerCase() === "backlog") ?? inOrder[0];
}

function actionOf({ actionType, actionDescription = "" }: ConvertToTaskInput): EmailAction | null {
  const description = actionDescription.trim();
  return actionType && description ? { actionType, actionDescription: description } : null;
}

function settingsOf(input: ConvertToTaskInput): Partial<CardInput> {
  const { model, effort, autoReview, autoCommit, dangerouslySkipPermissions } = input;
  const given = { model, effort, autoReview, autoCommit, dangerouslySkipPermissions };
  return Object.fromEntries(Object.entries(given).filter(([, value]) => value !== undefined));
}

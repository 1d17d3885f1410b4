import { assertNoTeammateWorks } from "../../agents/cards/card-hold.js";
import { assertNotFocusManaged } from "../../agents/cards/focus-check.js";
import { projectCloud } from "../../agents/session/project-cloud.js";
import { addressPart } from "../../lib/plain-name.js";
import { RpcError } from "../../lib/rpc-error.js";
import { cardFromRow } from "../../store/board/cloud-rows.js";
import { aList, anObject, NOTHING } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { nullIfMissing, reasonOr } from "../../store/cloud/cloud-error.js";
import { isMadeSince, isSameText, makeOnce } from "../../store/cloud/make-once.js";
import { noCloud, requireCloud } from "../../store/cloud/require-cloud.js";
import { explainUnshared } from "../../store/projects/explain-unshared.js";
import type { ServerContext } from "../context.js";
import type { CardRef } from "./cards.js";
import { OK } from "./ok.js";

const MIN_QUERY_CHARACTERS = 3;
const COMMENTS_BY_DEFAULT = 200;
/**
 * How long to wait for a list. The page repeats these requests, and waiting ones would soon take up all six connections
 * that a browser opens to a server.
 */
const LIST_SILENCE_MS = 10_000;
const COMMENTS_NEED_CLOUD =
  "Voxbury sync is not enabled. Comments require Voxbury so the whole team can see them.";

export interface FoundCard {
  id: string;
  title: string;
  project_slug: string;
  project_name: string;
  column_id: string;
}

export interface TeamComment {
  id: number;
  author_name: string | null;
  author_picture: string | null;
  author_color: string | null;
  body: string;
  created_at: string;
}

/** A comment in the list of all projects' comments. */
export interface ProjectComment extends TeamComment {
  author_sub: string | null;
  project_slug: string;
  project_name: string;
  card_id: string;
  card_title: string;
  card_column_id: string;
  card_assignee: string | null;
  card_assignee_sub: string | null;
}

export interface CardEvent {
  card_id: string;
  created_at: string;
  [field: string]: unknown;
}

/** Searches for a card in all projects of the team. */
export async function findCardById(ctx: ServerContext, { query }: { query: string }): Promise<FoundCard[]> {
  const text = query.trim();
  if (text.length < MIN_QUERY_CHARACTERS) return [];
  return askCloud(requireCloud(ctx), `/api/cards/find?q=${encodeURIComponent(text)}`, aList<FoundCard>());
}

/**
 * Removes a card from the team cloud and keeps it on this machine. Throws for a shared board, whose cards are only in
 * the cloud.
 */
export async function removeFromCloud(
  ctx: ServerContext,
  card: CardRef,
): Promise<{ ok: true; removed: boolean; reason?: string }> {
  await assertNotFocusManaged(ctx, [card.cardId]);
  const project = await ctx.registry.get(card.slug);
  if (project && projectCloud(ctx, project)) {
    throw new RpcError(
      "CONFLICT",
      "This project's board is in Voxbury, so no local copy would be left. Move the card to the trash instead.",
    );
  }
  const cloud = ctx.getCloudConfig();
  if (!cloud) {
    const reason = noCloud(ctx.config, "Voxbury sync is off — nothing to remove.").message;
    return { ...OK, removed: false, reason };
  }
  const explain = reasonOr((status) => `Voxbury returned HTTP ${status}`);
  const path = cardPath(card);
  const there = await nullIfMissing(askCloud(cloud, path, anObject(), { explain }));
  if (!there) return { ...OK, removed: false, reason: "This card is not in Voxbury." };
  // For the team, this deletes the card, which would end the agent of a colleague who works on it.
  await assertNoTeammateWorks(ctx, project ?? { repoPath: "" }, cardFromRow(there));
  await nullIfMissing(askCloud(cloud, path, NOTHING, { method: "DELETE", explain }));
  return { ...OK, removed: true };
}

export async function allComments(
  ctx: ServerContext,
  { limit = COMMENTS_BY_DEFAULT }: { limit?: number } = {},
): Promise<ProjectComment[]> {
  return readList(ctx, `/api/comments/all?limit=${limit}`);
}

export async function listComments(ctx: ServerContext, card: CardRef): Promise<TeamComment[]> {
  return readList(ctx, `${cardPath(card)}/comments`);
}

/** Returns what happened to a card, oldest first. */
export async function cardActivity(ctx: ServerContext, { slug, cardId }: CardRef): Promise<CardEvent[]> {
  const events = await readList<CardEvent>(ctx, `${projectPath(slug)}/activity?limit=500`);
  return events
    .filter((event) => event.card_id === cardId)
    .sort((a, b) => (a.created_at < b.created_at ? -1 : a.created_at > b.created_at ? 1 : 0));
}

export async function addComment(
  ctx: ServerContext,
  { body, authorName, ...card }: CardRef & { body: string; authorName?: string },
): Promise<TeamComment> {
  const cloud = requireCloud(ctx, COMMENTS_NEED_CLOUD);
  const path = `${cardPath(card)}/comments`;
  const explain = reasonOr((status) => `Voxbury rejected the comment (HTTP ${status}).`);
  const request = { method: "POST", json: { body, authorName }, explain };
  return makeOnce(cloud, {
    dedupeKey: ["comment", path, body],
    make: () => askCloud(cloud, path, anObject<TeamComment>(), request),
    // Don't compare the authors, because the cloud may have another name for them.
    find: async (since) =>
      (await askCloud(cloud, path, aList<TeamComment>())).find(
        (comment) => isSameText(comment.body, body) && isMadeSince(comment.created_at, since),
      ) ?? null,
  }).catch(explainUnshared(ctx, card.slug));
}

/** Deletes a comment. The team cloud decides whether the user may do this, and refuses it otherwise. */
export async function deleteComment(
  ctx: ServerContext,
  { commentId, ...card }: CardRef & { commentId: number },
) {
  const cloud = requireCloud(ctx, COMMENTS_NEED_CLOUD);
  await askCloud(cloud, `${cardPath(card)}/comments/${commentId}`, NOTHING, { method: "DELETE" });
  return OK;
}

/**
 * Returns an empty list if there is no cloud, and for anything that the cloud doesn't know, such as a card that is only
 * on this machine.
 */
async function readList<T>(ctx: ServerContext, path: string): Promise<T[]> {
  const cloud = ctx.getCloudConfig();
  const request = { silenceMs: LIST_SILENCE_MS };
  return (cloud && (await nullIfMissing(askCloud(cloud, path, aList<T>(), request)))) ?? [];
}

function cardPath({ slug, cardId }: CardRef): string {
  return `${projectPath(slug)}/cards/${addressPart(cardId)}`;
}

function projectPath(slug: string): string {
  return `/api/projects/${addressPart(slug)}`;
}

import { assertNotFocusManaged } from "../../agents/cards/focus-check.js";
import { slugOf } from "../../agents/session/card-session.js";
import { addressPart } from "../../lib/plain-name.js";
import { RpcError } from "../../lib/rpc-error.js";
import { cloudGet, requireCloudConnection, unreadableAnswer } from "../../store/cloud/cloud-api.js";
import { cloudFetch, jsonRequest } from "../../store/cloud/cloud-fetch.js";
import { withoutTrailingSlashes } from "../../store/cloud/platform-cloud-config.js";
import type { CloudAccess } from "../../store/context.js";
import type { ServerContext } from "../context.js";
import type { CardPlace } from "./cards.js";
import { OK } from "./ok.js";

const MIN_QUERY_CHARACTERS = 3;
const COMMENTS_BY_DEFAULT = 200;
const REFUSAL_CHARACTERS = 200;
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

/** A comment as the list of all projects shows it. */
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

/** Looks for a card in all projects of the team. */
export async function findCardById(ctx: ServerContext, { query }: { query: string }): Promise<FoundCard[]> {
  const text = query.trim();
  if (text.length < MIN_QUERY_CHARACTERS) return [];
  const connection = requireCloudConnection(ctx);
  return cloudGet<FoundCard[]>(connection, `/api/cards/find?q=${encodeURIComponent(text)}`);
}

/** Takes a card out of the team cloud; here it stays. */
export async function removeFromCloud(
  ctx: ServerContext,
  card: CardPlace,
): Promise<{ ok: true; removed: boolean; reason?: string }> {
  await assertNotFocusManaged(ctx, [card.cardId]);
  const cloud = ctx.getCloudConfig();
  if (!cloud) return { ...OK, removed: false, reason: "Voxbury sync is off — nothing to remove." };
  const { ok, status } = await cloudFetch(cloud, await cardUrl(ctx, cloud, card), { method: "DELETE" });
  if (ok || status === 404) return { ...OK, removed: true };
  throw new RpcError("INTERNAL_SERVER_ERROR", `Voxbury returned HTTP ${status}`);
}

export async function allComments(
  ctx: ServerContext,
  { limit = COMMENTS_BY_DEFAULT }: { limit?: number } = {},
): Promise<ProjectComment[]> {
  return readList(ctx, (cloud) => `${baseOf(cloud)}/api/comments/all?limit=${limit}`);
}

export async function listComments(ctx: ServerContext, card: CardPlace): Promise<TeamComment[]> {
  return readList(ctx, async (cloud) => `${await cardUrl(ctx, cloud, card)}/comments`);
}

/** What happened to a card, the oldest first. */
export async function cardActivity(ctx: ServerContext, { slug, cardId }: CardPlace): Promise<CardEvent[]> {
  const events = await readList<CardEvent>(
    ctx,
    async (cloud) => `${await projectUrl(ctx, cloud, slug)}/activity?limit=500`,
  );
  return events
    .filter((event) => event.card_id === cardId)
    .sort((a, b) => (a.created_at < b.created_at ? -1 : a.created_at > b.created_at ? 1 : 0));
}

export async function addComment(
  ctx: ServerContext,
  { body, authorName, ...card }: CardPlace & { body: string; authorName?: string },
): Promise<TeamComment> {
  const cloud = requireCommentCloud(ctx);
  const response = await cloudFetch(
    cloud,
    `${await cardUrl(ctx, cloud, card)}/comments`,
    jsonRequest("POST", { body, authorName }),
  );
  const answer = await response.text();
  if (response.ok) return parseComment(answer);
  const refusal = `HTTP ${response.status} ${answer.slice(0, REFUSAL_CHARACTERS)}`;
  throw new RpcError("INTERNAL_SERVER_ERROR", `Voxbury rejected the comment: ${refusal}`);
}

/** A sign-in page of some network in between also answers with 200. */
function parseComment(answer: string): TeamComment {
  try {
    return JSON.parse(answer);
  } catch {
    throw unreadableAnswer();
  }
}

/** The team cloud decides who may do this. */
export async function deleteComment(
  ctx: ServerContext,
  { commentId, ...card }: CardPlace & { commentId: number },
) {
  const cloud = requireCommentCloud(ctx);
  const url = `${await cardUrl(ctx, cloud, card)}/comments/${commentId}`;
  const { ok, status } = await cloudFetch(cloud, url, { method: "DELETE" });
  if (!ok) throw new RpcError("INTERNAL_SERVER_ERROR", `HTTP ${status}`);
  return OK;
}

function requireCommentCloud(ctx: ServerContext): CloudAccess {
  const cloud = ctx.getCloudConfig();
  if (!cloud) throw new RpcError("PRECONDITION_FAILED", COMMENTS_NEED_CLOUD);
  return cloud;
}

/** Lists from the cloud are an addition to the board, which works without: a failure is an empty one. */
async function readList<T>(
  ctx: ServerContext,
  urlOf: (cloud: CloudAccess) => string | Promise<string>,
): Promise<T[]> {
  const cloud = ctx.getCloudConfig();
  if (!cloud) return [];
  try {
    const response = await cloudFetch(cloud, await urlOf(cloud));
    const answer: unknown = response.ok ? JSON.parse(await response.text()) : null;
    return Array.isArray(answer) ? answer : [];
  } catch {
    return [];
  }
}

async function cardUrl(ctx: ServerContext, cloud: CloudAccess, { slug, cardId }: CardPlace): Promise<string> {
  return `${await projectUrl(ctx, cloud, slug)}/cards/${addressPart(cardId)}`;
}

async function projectUrl(ctx: ServerContext, cloud: CloudAccess, slug: string): Promise<string> {
  return `${baseOf(cloud)}/api/projects/${addressPart(await slugOf(ctx, slug))}`;
}

const baseOf = ({ workersUrl }: CloudAccess) => withoutTrailingSlashes(workersUrl);

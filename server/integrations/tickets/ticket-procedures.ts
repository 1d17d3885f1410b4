import type { AgentsContext } from "../../agents/context.js";
import { mergeEdits } from "../../lib/edits/merge-edits.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { platformCloudConfig } from "../../store/cloud/platform-cloud-config.js";
import {
  changeCardTimes,
  commentedAt,
  dropOpenTime,
  readCardTimes,
} from "../../store/sessions/card-times.js";
import { cardAgent } from "../time/card-agent.js";
import { type LoggedCard, sendCardTime } from "../time/send-card-time.js";
import { hasWaitingComment, noteComment } from "../time/ticket-comment.js";
import { orBadRequest, requireMarrowbyClient, status, withMarrowby } from "./connection.js";
import { remoteOf } from "./marrowby.js";
import type { MarrowbyProject, MarrowbyTimeEntry } from "./marrowby-client.js";
import { classifyMarrowbyError, MarrowbyError, type TicketFailure } from "./marrowby-error.js";
import { readNotices, removeNotice, type TicketSyncNotice } from "./notices.js";
import {
  type LinkPatch,
  type MarrowbyProjectLink,
  readProjectLinkResult,
  unreadableLink,
  writeProjectLink,
} from "./project-link.js";
import { DEFAULT_STATUS_MAP, type TicketStatusMap } from "./status-map.js";

/** The Marrowby project that a board belongs to. */
export interface ProjectLinkView {
  /** Whether this machine is signed in to Marrowby. */
  connected: boolean;
  /** Whether the team has a link for this board. */
  shared: boolean;
  enabled: boolean;
  projectKey: string | null;
  projectName: string | null;
  statusMap: TicketStatusMap | null;
  defaultStatusMap: TicketStatusMap;
}

export type LoggedTime = {
  ok: true;
  /** Whether Marrowby already had this entry and left it unchanged. */
  replayed: boolean;
  entryId: number | string;
  loggedSeconds: number;
};

interface OfProject {
  slug: string;
}

type LinkContext = Pick<AgentsContext, "registry" | "config">;

export async function projectLink(ctx: LinkContext, { slug }: OfProject): Promise<ProjectLinkView> {
  const { configured: connected } = await status();
  const cloud = platformCloudConfig(ctx.config);
  const read = await readProjectLinkResult(cloud, slug);
  // Only throw this error for users who are signed in to Marrowby, because others don't need it.
  if (read.state === "unreadable" && connected) {
    throw new RpcError("BAD_REQUEST", unreadableLink(read.reason).message);
  }
  const shared = read.state === "linked";
  const { enabled, projectKey, projectName, statusMap } = shared ? read.link : NO_LINK;
  const defaultStatusMap = DEFAULT_STATUS_MAP;
  return { connected, shared, enabled, projectKey, projectName, statusMap, defaultStatusMap };
}

const NO_LINK: MarrowbyProjectLink = { enabled: false, projectKey: null, projectName: null, statusMap: null };

export async function setProjectLink(
  ctx: LinkContext,
  { slug, began, ...patch }: OfProject & LinkPatch & { began?: object | undefined },
): Promise<MarrowbyProjectLink> {
  const cloud = platformCloudConfig(ctx.config);
  const save = async () =>
    writeProjectLink(cloud, slug, began ? await mergedStatuses(cloud, slug, patch, began) : patch);
  return orBadRequest("Voxbury did not save the Marrowby link", save());
}

/** Merges the user's edits with the team's current map. If the project has none yet, there is nothing to merge with. */
async function mergedStatuses(
  cloud: Parameters<typeof readProjectLinkResult>[0],
  project: string,
  patch: LinkPatch,
  began: object,
): Promise<LinkPatch> {
  const read = await readProjectLinkResult(cloud, project);
  if (read.state === "unreadable") throw unreadableLink(read.reason);
  const statusMap = read.state === "linked" ? read.link.statusMap : null;
  return statusMap ? mergeEdits<LinkPatch>({ statusMap }, patch, began) : patch;
}

/** Returns the Marrowby projects for the repository that the project's folder was cloned from. */
export async function projectsForRepo(
  ctx: Pick<AgentsContext, "registry">,
  { slug }: OfProject,
): Promise<{ remote: string | null; projects: MarrowbyProject[] }> {
  return withMarrowby("Marrowby could not resolve the project", async (client) => {
    const remote = await remoteOf((await ctx.registry.get(slug))?.repoPath);
    return { remote, projects: remote ? await client.resolveProject(remote) : [] };
  });
}

/** Returns the notices on a project's cards, by card id. */
export async function ticketSyncNotices(
  ctx: Pick<AgentsContext, "getSessionManager">,
  { slug }: OfProject,
): Promise<Record<string, TicketSyncNotice>> {
  return readNotices(slug, async (cardId) => {
    const session = await (await ctx.getSessionManager(slug)).get(cardId);
    return hasWaitingComment(await readCardTimes(slug, cardId), session);
  });
}

export async function dismissTicketSyncNotice({
  slug,
  cardId,
}: OfProject & { cardId: string }): Promise<{ ok: true }> {
  await removeNotice(slug, cardId);
  await dropOpenTime(slug, cardId);
  return { ok: true };
}

interface OfCard {
  slug?: string | undefined;
  cardId?: string | undefined;
}

type TimeContext = Pick<AgentsContext, "registry" | "getBoardManager" | "getSessionManager" | "timeAutoLog">;

/** Logs time on a ticket. Returns a refusal instead of throwing it, because the dialog shows it next to the fields. */
export async function logTimeEntry(
  ctx: TimeContext,
  { slug, loggedAt, ...entry }: Omit<MarrowbyTimeEntry, "agent"> & LoggedCard,
): Promise<LoggedTime | TicketFailure> {
  const client = await requireMarrowbyClient();
  const { cardId, entryId } = entry;
  const agent = slug && cardId ? await cardAgent(ctx, slug, cardId) : undefined;
  // Allow an overlap, because the user may have done something else while the agent worked.
  const allowOverlap = entry.allowOverlap || agent !== undefined;
  try {
    const { entry: stored, replayed } = await sendCardTime(
      ctx,
      { slug, cardId, loggedAt },
      "marrowby",
      async () => {
        if (slug && cardId) await keepEntryId(slug, cardId, entryId);
        return client.logTimeEntry({ ...entry, allowOverlap, agent });
      },
    );
    return { ok: true, replayed, entryId: stored.id, loggedSeconds: stored.time_spent.seconds };
  } catch (error) {
    if (error instanceof RpcError) throw error;
    const mayBeLogged = error instanceof MarrowbyError && error.mayHaveArrived;
    return { ...classifyMarrowbyError(error), ...(mayBeLogged && { mayBeLogged }) };
  }
}

/**
 * Saves the id of the entry, so that the next attempt uses it again, even in a new dialog. Marrowby accepts each id
 * only once, so the time can't be logged twice.
 */
async function keepEntryId(slug: string, cardId: string, triedAs: string): Promise<void> {
  await changeCardTimes(slug, cardId, (times) => ({ ...times, triedAs })).catch(() => undefined);
}

/** Errors of a gateway, after which we don't know whether the comment was posted. */
const GATEWAY_FAILURES = [502, 503, 504];

interface CommentToPost extends OfCard {
  issueKey: string;
  body: string;
  /**
   * When a comment was last posted from this card, as far as the user knows; null for never. If undefined, this isn't
   * checked.
   */
  commentedAt?: string | null | undefined;
}

type CommentContext = Pick<AgentsContext, "registry" | "getSessionManager">;

const comments = new KeyedQueue();

/**
 * Posts a comment, unless another one was posted in the meantime. Two windows may show the same draft, and clients
 * would read it twice.
 */
export async function addIssueComment(
  ctx: CommentContext,
  { slug, cardId, commentedAt: known, ...comment }: CommentToPost,
): Promise<{ ok: true } | TicketFailure> {
  if (!slug || !cardId) return postComment(comment);
  return comments.run(`${slug}/${cardId}`, async () => {
    const sessions = await ctx.getSessionManager(slug);
    const last = commentedAt(await readCardTimes(slug, cardId), await sessions.get(cardId));
    if (known !== undefined && last !== known) {
      return { ok: false, kind: "conflict", message: "A comment was posted in the meantime." };
    }
    const answer = await postComment(comment);
    if (!answer.ok) return answer;
    const at = new Date().toISOString();
    try {
      await noteComment(slug, cardId, { postedAt: at });
      await sessions.setTicketCommentPosted(cardId, { issueKey: comment.issueKey, at });
      await removeNotice(slug, cardId, ["comment"]);
    } catch (error) {
      const what = "comment posted, but the card did not record it";
      logWarning("marrowby", `${slug}/${cardId}: ${what}: ${errorMessage(error)}`);
    }
    return answer;
  });
}

async function postComment({
  issueKey,
  body,
}: Pick<CommentToPost, "issueKey" | "body">): Promise<{ ok: true } | TicketFailure> {
  const client = await requireMarrowbyClient();
  try {
    await client.addComment(issueKey, body);
    return { ok: true };
  } catch (error) {
    const isLost = error instanceof MarrowbyError && GATEWAY_FAILURES.includes(error.status);
    const { kind, message } = classifyMarrowbyError(error);
    return { ok: false, kind: isLost ? "unreachable" : kind, message };
  }
}

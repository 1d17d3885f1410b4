/*
 * Turns a user's request into a card on a team project's cloud board, an item in the local
 * coworker store and, if wanted, a Teamwork task. The order is fixed: checks, card, item, task.
 * The task comes last, so its failure leaves the card and the item in place. The card's id ties
 * the parts together: it goes into the item's links and into the Teamwork call, and it is the key
 * under which the status is looked up later.
 */
import { isObject } from "../../../common/json.js";
import type { Card } from "../../../common/records/board.js";
import type { CoworkerItem } from "../../../common/records/cowork.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { anObject } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { reasonOr } from "../../store/cloud/cloud-error.js";
import { isMadeSince, makeOnce } from "../../store/cloud/make-once.js";
import type { CloudAccess } from "../../store/context.js";
import type { CoworkContext } from "../context.js";

/**
 * neededBy need not hold a date: text that can't be parsed, such as "soon", counts as due in one
 * day. createTeamworkTask is for this server only and isn't sent to the cloud.
 */
export interface DevRequest {
  targetProjectId: string;
  title: string;
  description: string;
  neededBy: string;
  requesterName: string;
  createTeamworkTask: boolean;
}

/**
 * How the Teamwork part ended. In all three cases the card and the item already exist, so "failed"
 * is no reason to submit the request again.
 */
export type Notification =
  | { status: "skipped"; reason: "notifications-off" | "teamwork-not-configured" }
  | { status: "created"; taskId: string; taskUrl: string; note?: "no-assignees" }
  | { status: "failed"; reason: string };

const DAY_MS = 86_400_000;

/** Puts a request on the board of a team's project. Also creates a Teamwork task if the project wants that. */
export async function createDevRequest(
  ctx: CoworkContext,
  request: DevRequest,
): Promise<{ item: Readonly<CoworkerItem>; notification: Notification }> {
  const cloud = ctx.getCloudConfig();
  // This check and those below run before anything is created, so a refused request leaves neither
  // a card nor an item behind.
  if (!cloud) throw new RpcError("BAD_REQUEST", "Cloud sync must be enabled to send dev requests.");
  const project = (await ctx.registry.list()).find(({ id }) => id === request.targetProjectId);
  if (!project) throw new RpcError("BAD_REQUEST", "Unknown project.");
  if (!project.cloudSynced) {
    throw new RpcError(
      "BAD_REQUEST",
      "Pick a cloud-synced project — dev requests need it to reach the team.",
    );
  }
  const slug = await ctx.registry.resolveSlug(project.id);
  if (!slug) throw new RpcError("INTERNAL_SERVER_ERROR", "Could not resolve project slug.");

  // The key covers the slug and the whole request, so requests that differ in a single field have
  // different keys.
  const cardId = await makeOnce(cloud, {
    dedupeKey: ["dev request", slug, request],
    make: () => submit(cloud, slug, request),
    find: async (since) => {
      const cards = await (await ctx.getBoardManager(slug)).getCards();
      // Looks for the texts inside the card's title and prompt, so a card still matches if there
      // is other text around them. A blank description is found in any prompt, which leaves the
      // title and the time to decide.
      const isIts = ({ title, prompt }: Readonly<Card>) =>
        title.includes(request.title.trim()) && prompt.includes(request.description.trim());
      // The time check keeps an older card with the same texts from being taken for this one.
      return cards.find((card) => isIts(card) && isMadeSince(card.createdAt, since))?.id ?? null;
    },
  });
  const items = await ctx.getCoworkerStore();
  const links = { boardCardId: cardId, boardProjectSlug: slug };
  const item = await items.create({
    type: "dev",
    title: `\u{1F6E0} ${request.title}`,
    input: request,
    status: "handed-off",
    links,
  });
  // Failures at Teamwork come back as a value, not as an exception, so the item stored above is
  // returned in any case.
  const notification = await announce(ctx, { project, slug, cardId, request, cloud });
  // Only a created task has an id and a URL to add to the item's links.
  if (notification.status !== "created") return { item, notification };
  const { taskId: teamworkTaskId, taskUrl: teamworkTaskUrl } = notification;
  const linked = await items.update(item.id, { links: { ...links, teamworkTaskId, teamworkTaskUrl } });
  return { item: linked, notification };
}

/**
 * Posts the request under the project's slug and returns the new card's id. An answer without a
 * string id is an error even though the cloud accepted the request, because the item couldn't be
 * linked to its card.
 */
async function submit(cloud: CloudAccess, targetProjectSlug: string, request: DevRequest): Promise<string> {
  const { title, description, neededBy, requesterName } = request;
  const json = { targetProjectSlug, title, description, neededBy, requesterName };
  const explain = reasonOr((status) => `Dev request submit failed: ${status}`);
  const { cardId } = await askCloud(cloud, PATH, anObject(), { method: "POST", json, explain });
  if (typeof cardId === "string") return cardId;
  throw new Error("The team cloud accepted the dev request, but did not report which card it created.");
}

/**
 * submit posts to this path and requestStatus reads the list from it.
 */
const PATH = "/api/requests";

interface Announcement {
  project: ProjectMeta;
  slug: string;
  cardId: string;
  request: DevRequest;
  cloud: CloudAccess;
}

/** Creates a Teamwork task for a request, if the project wants that. If it fails, the request stays on the board. */
async function announce(ctx: CoworkContext, announcement: Announcement): Promise<Notification> {
  const { project, slug, cardId, request, cloud } = announcement;
  const plan = devRequestNotificationPlan(project, { ...request, now: new Date() });
  if (!plan.create) return { status: "skipped", reason: plan.reason };
  // Drops the flag. The rest of the plan goes into the Teamwork call as it is.
  const { create: _, ...task } = plan;
  try {
    const card = { slug, cardId, cardTitle: request.title, cardPrompt: request.description };
    const made = await ctx.syncCardToTeamwork({ workersUrl: cloud.workersUrl, ...card, ...task });
    if (!made) return { status: "skipped", reason: "teamwork-not-configured" };
    // The card stores the task's id as a number, the notification and the item's links as a
    // string: 5 becomes "5".
    await noteOnCard(ctx, slug, cardId, { teamworkTicketId: made.id, teamworkTicketTitle: request.title });
    const note = plan.assigneeUserIds.length === 0 ? { note: "no-assignees" as const } : {};
    return { status: "created", taskId: String(made.id), taskUrl: made.url, ...note };
  } catch (error) {
    logWarning("coworker.createDevRequest", `teamwork task failed: ${errorMessage(error)}`);
    return { status: "failed", reason: errorMessage(error) || "Teamwork task failed" };
  }
}

/** Notes the task on the card. Otherwise the next sync with Teamwork would create a second one. */
async function noteOnCard(
  ctx: CoworkContext,
  slug: string,
  cardId: string,
  ticket: { teamworkTicketId: number; teamworkTicketTitle: string },
): Promise<void> {
  // The task exists by now. If this error got out, announce would report the created task as
  // failed.
  try {
    await (await ctx.getBoardManager(slug)).updateCard(cardId, ticket);
  } catch (error) {
    logWarning("coworker.createDevRequest", `card ${cardId} lacks its task: ${errorMessage(error)}`);
  }
}

type NotificationPlan =
  | { create: false; reason: "notifications-off" | "teamwork-not-configured" }
  | {
      create: true;
      tasklistId: number;
      assigneeUserIds: number[];
      dueDays: number;
      workflowId?: number;
      stageId?: number;
    };

/**
 * Decides whether a task is created and with which values, without any calls. The current time is
 * passed in, so the same input gives the same plan. The user's choice is checked first: a request
 * without a task gives "notifications-off" even if the project has no tasklist.
 */
export function devRequestNotificationPlan(
  project: Pick<
    ProjectMeta,
    | "teamworkTasklistId"
    | "teamworkDefaultAssigneeIds"
    | "teamworkDefaultWorkflowId"
    | "teamworkDefaultStageId"
  >,
  { createTeamworkTask, neededBy, now }: { createTeamworkTask: boolean; neededBy: string; now: Date },
): NotificationPlan {
  if (!createTeamworkTask) return { create: false, reason: "notifications-off" };
  const { teamworkTasklistId: tasklistId, teamworkDefaultAssigneeIds: assigneeUserIds = [] } = project;
  if (!tasklistId) return { create: false, reason: "teamwork-not-configured" };
  const { teamworkDefaultWorkflowId: workflowId, teamworkDefaultStageId: stageId } = project;
  // Workflow and stage go together: if a project has a workflow but no stage, neither is passed
  // on.
  return {
    create: true,
    tasklistId,
    assigneeUserIds,
    dueDays: daysUntil(neededBy, now),
    ...(workflowId && stageId ? { workflowId, stageId } : {}),
  };
}

/**
 * Counts started days, with a minimum of 1. From noon UTC on May 1 to "2026-05-03", which is
 * parsed as midnight UTC, it is 36 hours or 1.5 days, so 2. A past date gives a negative number,
 * which is raised to 1. NaN needs its own check, because Math.max would pass it on.
 */
function daysUntil(date: string, now: Date): number {
  const days = Math.ceil((Date.parse(date) - now.getTime()) / DAY_MS);
  return Number.isNaN(days) ? 1 : Math.max(days, 1);
}

/** Returns the team's status of each request, by card id. */
export async function requestStatus(
  ctx: CoworkContext,
  { cardIds }: { cardIds: string[] },
): Promise<Record<string, string>> {
  const cloud = ctx.getCloudConfig();
  // Without a cloud there is nothing to ask, so this is an empty result and not an error as in
  // createDevRequest.
  if (!cloud) return {};
  const explain = reasonOr((status) => `Dev request list failed: ${status}`);
  const answer = await askCloud(cloud, PATH, anObject(), { explain });
  const requests = Array.isArray(answer.requests) ? answer.requests : [];
  const asked = new Set(cardIds);
  return Object.fromEntries(
    requests.flatMap((request: unknown) => {
      // One malformed entry is skipped, so it doesn't cost the caller the statuses of the others.
      if (!isObject(request) || typeof request.cardId !== "string" || typeof request.status !== "string")
        return [];
      // The answer may list requests nobody asked for. Conversely, an asked id that the cloud
      // doesn't list is simply absent from the result, so callers must expect gaps.
      return asked.has(request.cardId) ? [[request.cardId, request.status]] : [];
    }),
  );
}

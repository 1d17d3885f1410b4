import type { Card } from "../../../common/records/board.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { teamworkFlags } from "../../../common/teamwork-flags.js";
import { sessionPlace, slugOf } from "../../agents/session/card-session.js";
import { stampPrimary } from "../../agents/session/primary-stamp.js";
import { createIssueForCard } from "../../integrations/tickets/marrowby.js";
import { errorMessage, logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { CardInput } from "../../store/board/board-store.js";
import type { ServerContext } from "../context.js";
import type { CardView } from "./card-view.js";
import { isLinkedToTeamwork, mirrorCard } from "./teamwork-task.js";

export interface CardCreateInput extends CardInput {
  slug: string;
  /** The agent is started next, by the person at this machine. */
  startingNow?: boolean;
  marrowbyIssueKey?: string;
  marrowbyIssueTitle?: string;
  /** Makes a ticket for the card, in the given project of the ticket service or in the one linked to the board. */
  marrowbyNewIssue?: boolean;
  marrowbyProjectKey?: string;
}

type Ticket = Pick<Card, "marrowbyIssueKey" | "marrowbyIssueTitle">;

export async function createCard(ctx: ServerContext, input: CardCreateInput): Promise<CardView> {
  const {
    slug: key,
    startingNow,
    marrowbyIssueKey,
    marrowbyIssueTitle,
    marrowbyNewIssue,
    marrowbyProjectKey,
    ...fields
  } = input;
  const slug = await slugOf(ctx, key);
  const newTicket = () => createTicket(ctx, slug, fields.title, marrowbyProjectKey);
  const ticket: Ticket | null = marrowbyIssueKey
    ? { marrowbyIssueKey, marrowbyIssueTitle }
    : marrowbyNewIssue
      ? await newTicket()
      : null;

  const board = await ctx.getBoardManager(slug);
  let card = await board.createCard(fields);
  if (ticket) card = await board.updateCard(card.id, ticket);
  const project = await ctx.registry.get(slug);
  if (!project) return card;
  if (startingNow) card = await withPrimary(ctx, slug, project, card);
  return withTeamworkTask(ctx, slug, project, card);
}

async function createTicket(
  ctx: ServerContext,
  slug: string,
  title: string,
  projectKey: string | undefined,
): Promise<Ticket> {
  try {
    const { key, summary } = await createIssueForCard(ctx.config, slug, title, projectKey);
    return { marrowbyIssueKey: key, marrowbyIssueTitle: summary };
  } catch (error) {
    const reason = errorMessage(error) || "Marrowby could not create the ticket.";
    throw new RpcError("BAD_REQUEST", `The card was not created: ${reason}`);
  }
}

/** The card is there by now: a failure here must not make anybody create it again. */
async function withPrimary(
  ctx: ServerContext,
  slug: string,
  project: ProjectMeta,
  card: Readonly<Card>,
): Promise<Readonly<Card>> {
  if (card.primaryAssigneeName || teamworkFlags(project).assignees) return card;
  try {
    const place = await sessionPlace(ctx, slug, project, card.id);
    await stampPrimary(ctx, { ...place, card });
    return (await place.board.getCard(card.id)) ?? card;
  } catch (error) {
    logFailure("board", `${card.id} has nobody responsible for it`, error);
    return card;
  }
}

async function withTeamworkTask(
  ctx: ServerContext,
  slug: string,
  project: ProjectMeta,
  card: Readonly<Card>,
): Promise<Readonly<Card>> {
  const hasTask = card.teamworkTicketId !== undefined;
  if (hasTask || !isLinkedToTeamwork(project) || !teamworkFlags(project).autoCreateTasks) return card;
  try {
    return (await mirrorCard(ctx, slug, project, card))?.card ?? card;
  } catch (error) {
    logFailure("teamwork-sync", `failed to mirror card ${card.id}`, error);
    return card;
  }
}

import type { Card } from "../../../common/records/board.js";
import { teamworkFlags } from "../../../common/teamwork-flags.js";
import * as doors from "../../agents/cards/create-card.js";
import { sessionPlace, slugOf } from "../../agents/session/card-session.js";
import { stampPrimary } from "../../agents/session/primary-stamp.js";
import { createIssueForCard } from "../../integrations/tickets/marrowby.js";
import { errorMessage, logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { ServerContext } from "../context.js";
import type { CardView } from "./card-view.js";

type Ticket = Pick<Card, "marrowbyIssueKey" | "marrowbyIssueTitle">;

export type CardCreateInput = Ticket &
  doors.NewCard & {
    slug: string;
    /** The agent is started next, by the person at this machine. */
    startingNow?: boolean;
    /** Makes a ticket for the card, in the given project of the ticket service or in the one linked to the board. */
    marrowbyNewIssue?: boolean;
    marrowbyProjectKey?: string;
  };

export async function createCard(ctx: ServerContext, input: CardCreateInput): Promise<CardView> {
  const { slug: key, startingNow, marrowbyNewIssue, marrowbyProjectKey, ...card } = input;
  const slug = await slugOf(ctx, key);
  const hasNewTicket = marrowbyNewIssue && !card.marrowbyIssueKey;
  const ticket = hasNewTicket ? await createTicket(ctx, slug, card.title, marrowbyProjectKey) : {};
  return doors.createCard(ctx, {
    slug,
    origin: card.sourceEmail ? "mail" : "form",
    card: { ...card, ...ticket },
    complete: async (made) => (startingNow ? withPrimary(ctx, slug, made) : made),
  });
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
async function withPrimary(ctx: ServerContext, slug: string, card: Readonly<Card>): Promise<Readonly<Card>> {
  try {
    const project = await ctx.registry.get(slug);
    if (!project || card.primaryAssigneeName || teamworkFlags(project).assignees) return card;
    const place = await sessionPlace(ctx, slug, project, card.id);
    await stampPrimary(ctx, { ...place, card });
    return (await place.board.getCard(card.id)) ?? card;
  } catch (error) {
    logFailure("board", `${card.id} has nobody responsible for it`, error);
    return card;
  }
}

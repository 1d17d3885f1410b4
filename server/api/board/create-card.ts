import type { Card } from "../../../common/records/board.js";
import { teamworkFlags } from "../../../common/teamwork-flags.js";
import * as doors from "../../agents/cards/create-card.js";
import { getSessionContext } from "../../agents/session/card-session.js";
import { stampPrimary } from "../../agents/session/primary-stamp.js";
import { noteMailCard } from "../../integrations/inbox/note-mail-card.js";
import { createIssueForCard } from "../../integrations/tickets/marrowby.js";
import { newTicketFailure } from "../../integrations/tickets/marrowby-error.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { errorMessage, logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { lateChanges } from "../../store/board/card-differences.js";
import { findCreatedCard } from "../../store/board/draw-card-id.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import type { ServerContext } from "../context.js";
import type { CardView } from "./card-view.js";

type Ticket = Pick<Card, "marrowbyIssueKey" | "marrowbyIssueTitle">;

export type CardCreateInput = Ticket &
  doors.NewCard & {
    slug: string;
    /**
     * Identifies a press of the button that creates the card. If the answer gets lost and the request is repeated, no
     * second card is created.
     */
    wish?: string;
    /** Whether this machine's user starts the agent next, and is therefore responsible for the card. */
    startingNow?: boolean;
    /**
     * Whether to create a ticket for the card, in the project `marrowbyProjectKey` or in the one that is linked to the
     * board.
     */
    marrowbyNewIssue?: boolean;
    marrowbyProjectKey?: string;
  };

const presses = new KeyedQueue();

export function createCard(ctx: ServerContext, input: CardCreateInput): Promise<CardView> {
  const { wish, marrowbyNewIssue, marrowbyIssueKey } = input;
  if (!wish || !marrowbyNewIssue || marrowbyIssueKey) return makeCard(ctx, input);
  // First look for the card of an earlier request. `makeCard` would find it, too, but only after it has created another
  // ticket.
  return presses.run(wish, async () => (await findEarlierCard(ctx, input, wish)) ?? makeCard(ctx, input));
}

async function findEarlierCard(
  ctx: ServerContext,
  input: CardCreateInput,
  wish: string,
): Promise<CardView | null> {
  const board = await ctx.getBoardManager(input.slug);
  const listed = findCreatedCard(await board.getCards(), input, wish);
  const made = listed && (await board.getCard(listed.id));
  return made ? applyLateChanges(board, input, made) : null;
}

/** Applies what the user has changed in the form since an earlier request created the card. */
async function applyLateChanges(
  board: ProjectBoard,
  input: doors.NewCard,
  made: Readonly<Card>,
): Promise<Readonly<Card>> {
  const late = lateChanges(input, made);
  return Object.keys(late).length > 0 ? board.updateCard(made.id, late) : made;
}

async function makeCard(ctx: ServerContext, input: CardCreateInput): Promise<CardView> {
  const { slug, wish, startingNow, marrowbyNewIssue, marrowbyProjectKey, ...card } = input;
  const hasNewTicket = marrowbyNewIssue && !card.marrowbyIssueKey;
  const origin = card.sourceEmail ? "mail" : "form";
  if (hasNewTicket && !card.baseRef?.trim()) {
    // Do this before creating the ticket, because it throws if the user must allow the folder first. Otherwise each
    // attempt would create another ticket.
    card.baseRef = await doors.baseOfNewCard(ctx, slug, origin);
  }
  const ticket = hasNewTicket ? await createTicket(ctx, slug, card.title, marrowbyProjectKey) : {};
  const made = doors.createCard(ctx, {
    slug,
    origin,
    card: { ...card, ...ticket },
    ...(wish !== undefined && { wish }),
    complete: async (made) => (startingNow ? makeUserResponsible(ctx, slug, made) : made),
  });
  const whole = await made.catch((error: unknown) => {
    if (!ticket.marrowbyIssueKey || error instanceof FolderNotTrustedError) throw error;
    throw ticketWithoutCardError(ticket, error);
  });
  const { threadId } = card.sourceEmail ?? {};
  if (threadId) await noteMailCard(ctx, threadId, { slug, cardId: whole.id, title: whole.title });
  // If the card already existed, keep what is different on it. Repeated requests for a mail are always the same, so the
  // difference was made on the card itself.
  return origin === "mail" ? whole : applyLateChanges(await ctx.getBoardManager(slug), card, whole);
}

/**
 * Returns an error that names the ticket. The form keeps the ticket, so that the next attempt doesn't create another
 * one.
 */
function ticketWithoutCardError(
  { marrowbyIssueKey: key, marrowbyIssueTitle: title }: Ticket,
  error: unknown,
): RpcError {
  const reason = errorMessage(error).replace(/\.$/, "");
  const sentence = `The card was not created: ${reason}. Its ticket ${key} is there, and the next try uses it.`;
  return new RpcError("INTERNAL_SERVER_ERROR", sentence, { type: "TICKET_WITHOUT_CARD", key, title });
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
    throw new RpcError("BAD_REQUEST", `The card was not created: ${newTicketFailure(error)}`);
  }
}

/**
 * Makes this machine's user responsible for the card. Never throws, because the card exists and the user would
 * otherwise create it again.
 */
async function makeUserResponsible(
  ctx: ServerContext,
  slug: string,
  card: Readonly<Card>,
): Promise<Readonly<Card>> {
  try {
    const project = await ctx.registry.get(slug);
    if (!project || card.primaryAssigneeName || teamworkFlags(project).assignees) return card;
    const session = await getSessionContext(ctx, slug, project, card.id);
    await stampPrimary(ctx, { ...session, card });
    return (await session.board.getCard(card.id)) ?? card;
  } catch (error) {
    logFailure("board", `${card.id} has nobody responsible for it`, error);
    return card;
  }
}

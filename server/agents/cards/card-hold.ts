import { isTurnOpen } from "../../../common/open-turn.js";
import type { Card } from "../../../common/records/board.js";
import { RpcError } from "../../lib/rpc-error.js";
import { findCardWork, findOwnerElsewhere } from "../completion/find-work.js";
import { branchWithOpenWork } from "../completion/open-work.js";
import type { AgentsContext } from "../context.js";
import { type SessionPlace, sessionPlace } from "../session/card-session.js";

async function placeOf(ctx: AgentsContext, slug: string, cardId: string): Promise<SessionPlace | null> {
  const project = await ctx.registry.get(slug);
  return project && sessionPlace(ctx, slug, project, cardId);
}

/** Without its card, an agent would be ended on whatever machine it works. */
export async function assertNobodyElsewhere(
  ctx: AgentsContext,
  slug: string,
  card: Readonly<Card>,
): Promise<void> {
  const owner = await findOwner(ctx, slug, card);
  if (owner) throw new RpcError("CONFLICT", worksElsewhere(owner));
}

export async function findOwner(
  ctx: AgentsContext,
  slug: string,
  card: Readonly<Card>,
): Promise<string | null> {
  const place = await placeOf(ctx, slug, card.id);
  return place && findOwnerElsewhere(ctx, place, card);
}

/** The owner may be the person who reads this, and have two machines. */
function worksElsewhere(owner: string): string {
  return `${owner} works on this card on another machine. It has to be finished or stopped there first.`;
}

/** The branch of a card that has made something here which its base lacks; null without such work. */
export async function findOpenWork(
  ctx: AgentsContext,
  slug: string,
  card: Readonly<Card>,
): Promise<string | null> {
  const place = await placeOf(ctx, slug, card.id);
  if (!place) return null;
  const found = await findCardWork(ctx, place, card);
  if (found.kind !== "here") return null;
  return branchWithOpenWork(place.project, card, found.earlier ?? found.workspace, { isDeletion: true });
}

/** Why a card has to stay on its board for now; null when it may go to another one. */
export async function whyNotMovable(
  ctx: AgentsContext,
  slug: string,
  card: Readonly<Card>,
): Promise<string | null> {
  const owner = await findOwner(ctx, slug, card);
  if (owner) return worksElsewhere(owner);
  const branch = await findOpenWork(ctx, slug, card);
  if (branch) return `Its work is on ${branch}. Complete it first, or duplicate it and move the copy.`;
  // One that waits for its user ends with the move.
  const session = await (await ctx.getSessionManager(slug)).get(card.id);
  const isThere = session?.state === "running" || ctx.terminalManager.isAlive(card.id);
  const isAtWork = isThere && (!session || isTurnOpen(session));
  return isAtWork ? "Its agent is at work. Stop it first, or duplicate the card and move the copy." : null;
}

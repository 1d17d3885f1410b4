/*
 * Creates a Teamwork task for one card, or returns the id of the task that the card already has.
 * The checks go from the project and its two Teamwork settings to the card, and Teamwork is asked
 * for a new task only after all of them.
 */
import { teamworkTaskOf } from "../../../common/teamwork-task.js";
import { assertNotFocusManaged } from "../../agents/cards/focus-check.js";
import type { CardRef } from "../../agents/cards/trash-card.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { ServerContext } from "../context.js";

/** Creates a Teamwork task for a card when the user asks for it. */
export async function createTaskOnRequest(
  ctx: ServerContext,
  { slug, cardId }: CardRef,
): Promise<{ id: number; url: string | null; alreadyLinked: boolean }> {
  await assertNotFocusManaged(ctx, [cardId]);
  const project = await ctx.registry.get(slug);
  if (!project) throw new RpcError("NOT_FOUND", "Project not found");
  if (!project.teamworkProjectId) {
    throw new RpcError(
      "PRECONDITION_FAILED",
      "Project is not linked to Teamwork. Link it in the project's settings, under Teamwork, first.",
    );
  }
  if (!project.teamworkTasklistId) {
    const sentence = "Pick a default tasklist in the project's settings, under Teamwork, first.";
    throw new RpcError("PRECONDITION_FAILED", sentence);
  }
  const card = await (await ctx.getBoardManager(slug)).getCard(cardId);
  if (!card) throw new RpcError("NOT_FOUND", "Card not found");
  // A card that is already linked ends here, so asking twice doesn't create a second task. Only
  // the id is known at this point, hence the null address.
  const id = teamworkTaskOf(card);
  if (id) return { id, url: null, alreadyLinked: true };
  // An empty result means that this machine has no Teamwork credentials.
  const mirrored = await ctx.teamwork.createCardTask({ slug, project, card, waitsForQuota: true });
  if (!mirrored) {
    throw new RpcError(
      "PRECONDITION_FAILED",
      "Teamwork is not configured on this machine. Add credentials in Settings → Connections → Integrations.",
    );
  }
  return { ...mirrored.task, alreadyLinked: false };
}

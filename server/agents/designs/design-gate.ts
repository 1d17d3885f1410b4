import { LIVE_SITE_CODE } from "../../../common/designs/sync-failure.js";
import type { Card } from "../../../common/records/board.js";
import { DESIGN_DNA_PROJECT_NAME } from "../../../common/team-project.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { StoreContext } from "../../store/context.js";

/** Shown for a design whose worktree has an unfinished merge. */
export const MERGE_UNFINISHED = "The card's agent has not finished merging two versions.";

/**
 * Throws if a design's card can't be closed yet, because what it has published isn't in a repository or on its live
 * site.
 */
export async function assertDesignCardClosable(
  ctx: Pick<StoreContext, "registry" | "getBoardManager">,
  slug: string,
  cardId: string,
): Promise<void> {
  const project = await ctx.registry.get(slug);
  if (project?.name !== DESIGN_DNA_PROJECT_NAME) return;
  const card = await (await ctx.getBoardManager(slug)).getCard(cardId);
  const refusal = card && designCloseRefusal(card);
  if (refusal) throw new RpcError("PRECONDITION_FAILED", refusal);
}

/** Returns why a card can't be closed yet. Null if it can. */
export function designCloseRefusal(
  card: Pick<Card, "previewUrl" | "dnaRepoPath" | "dnaRepoUrl" | "dnaSyncFailure">,
): string | null {
  if (card.dnaSyncFailure?.code === LIVE_SITE_CODE)
    return "The live site does not have what this card has published last. Publish it again, then close the card.";
  if (card.dnaSyncFailure)
    return "This design is queued to sync to the shared repo and will unlock itself once it lands. It is not in the repo yet, so it cannot be closed.";
  // A change to a site with its own repository is stored there, so it has no path in the shared repository.
  if (!card.previewUrl || card.dnaRepoPath || card.dnaRepoUrl) return null;
  return "This design is not in the shared repo yet, so it cannot be closed. Publish it, or press Resync from Pages in Settings → Brand → Showcase.";
}

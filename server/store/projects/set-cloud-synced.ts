import { forgetUnlisted } from "../board/last-board.js";
import type { StoreContext } from "../context.js";

/** Sets whether the project's board is in the team cloud or on this machine. */
export async function setCloudSynced(
  ctx: Pick<StoreContext, "registry" | "evictBoardManager">,
  slug: string,
  cloudSynced: boolean,
): Promise<void> {
  forgetUnlisted(slug);
  await ctx.registry.updateMeta(slug, { cloudSynced });
  await ctx.evictBoardManager(slug);
}

import { isOfEarlierServer } from "../../lib/fresh.js";
import { logFailure } from "../../lib/log.js";
import type { CoworkContext } from "../context.js";

/**
 * Links updates to cards that a killed server had created but not linked yet. Otherwise the user would start the
 * request again, and two agents would change the same live site.
 */
export async function linkInterruptedUpdates(
  ctx: Pick<CoworkContext, "getCoworkerStore" | "clientSites">,
  serverStart: Date,
): Promise<void> {
  const items = await ctx.getCoworkerStore();
  const all = await items.readAll();
  const linked = new Set(all.map(({ links }) => links?.boardCardId));
  for (const item of all) {
    const { id, status, title, links, createdAt, updatedAt } = item;
    if (item.kind !== "site-update" || status !== "working" || links?.boardCardId) continue;
    const { siteId, instructions } = item.input;
    if (!isOfEarlierServer(updatedAt, serverStart) || !siteId || !instructions) continue;
    const request = { siteId, title, instructions, startedAt: new Date(createdAt), killed: serverStart };
    const found = await ctx.clientSites.takeUpCutOff(request).catch((error: unknown) => {
      logFailure("cowork", `the card of ${id} could not be looked for`, error);
      return null;
    });
    if (!found || linked.has(found.card.id)) continue;
    linked.add(found.card.id);
    await items.update(id, {
      links: { boardCardId: found.card.id, boardProjectSlug: found.slug },
      status: "failed",
      error: "Plenara was restarted while this site update was being started. Start its card.",
    });
  }
}

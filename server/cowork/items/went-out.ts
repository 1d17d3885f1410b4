import type { CoworkerLinks } from "../../../common/records/cowork.js";
import type { CoworkItem } from "../../../common/records/cowork-items.js";
import type { CoworkContext } from "../context.js";

type Context = Pick<CoworkContext, "getCoworkerStore">;

/** Adds to an item's links, and keeps links that are added at the same time. */
export async function extendLinks(
  ctx: Context,
  itemId: string,
  more: (links: CoworkerLinks) => CoworkerLinks,
): Promise<void> {
  const items = await ctx.getCoworkerStore();
  await items.update(itemId, ({ links = {} }) => ({ links: { ...links, ...more(links) } }));
}

interface ExportRecord {
  kind: string;
  ref: string;
}

/**
 * Notes that a result was exported, published or saved as a draft. It then no longer waits for the user, until its text
 * is written again.
 */
export async function noteWentOut(
  ctx: Context,
  itemId: string,
  { made, links: more }: { made?: ExportRecord; links?: CoworkerLinks } = {},
): Promise<Readonly<CoworkItem>> {
  const items = await ctx.getCoworkerStore();
  return items.update(itemId, ({ status, links = {} }) => ({
    status: status === "ready" ? "exported" : status,
    links: {
      ...links,
      ...more,
      ...(made && { exports: [...(Array.isArray(links.exports) ? links.exports : []), made] }),
      wentOutAt: new Date().toISOString(),
    },
  }));
}

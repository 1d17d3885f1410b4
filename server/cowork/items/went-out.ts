import type { CoworkerLinks } from "../../../common/records/cowork.js";
import type { CoworkItem } from "../../../common/records/cowork-items.js";
import type { CoworkContext } from "../context.js";

type Context = Pick<CoworkContext, "getCoworkerStore">;

/** Adds to what an item is connected to, and keeps what others add meanwhile. */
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
 * Notes that a result has gone out: exported, published or saved as a draft, in whichever way. From then on it waits for
 * nobody, until its text is made anew.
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

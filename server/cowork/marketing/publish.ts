import { randomUUID } from "node:crypto";
import { requireOrgFeature } from "../../store/cloud/feature-gates.js";
import { requireCloud } from "../../store/cloud/require-cloud.js";
import type { CoworkContext } from "../context.js";
import { noteWentOut } from "../items/went-out.js";
import { extendOutput, requirePlanItem } from "./plan-item.js";

interface Page {
  itemId: string;
  html: string;
}

export function publishPlan(ctx: CoworkContext, page: Page): Promise<{ url: string }> {
  return publishPage(ctx, page, { prefix: "plan", slugKey: "publishSlug", urlKey: "publishedUrl" });
}

export function publishPortal(ctx: CoworkContext, page: Page): Promise<{ url: string }> {
  return publishPage(ctx, page, { prefix: "portal", slugKey: "portalSlug", urlKey: "portalUrl" });
}

/** A page keeps its address for good, so that whoever has it sees the newest one. */
async function publishPage(
  ctx: CoworkContext,
  { itemId, html }: Page,
  { prefix, slugKey, urlKey }: { prefix: string; slugKey: string; urlKey: string },
): Promise<{ url: string }> {
  requireOrgFeature("reviewLinks");
  const cloud = requireCloud(ctx);
  await requirePlanItem(ctx, itemId);
  const fresh = `${prefix}-${randomUUID().slice(0, 12)}`;
  // Kept before the page is out: two windows get one address, and so does a second try whose first answer was lost.
  const { output } = await extendOutput(ctx, itemId, (stored) => ({ [slugKey]: stored[slugKey] || fresh }));
  const { url } = await ctx.planMedia.publishPlan(cloud, String(output[slugKey]), html);
  await extendOutput(ctx, itemId, { [urlKey]: url });
  await noteWentOut(ctx, itemId);
  return { url };
}

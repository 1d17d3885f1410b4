import { linkAddress, webAddress } from "../../../../common/web-address.js";
import { RpcError } from "../../../lib/rpc-error.js";
import type { CoworkContext } from "../../context.js";
import { extendOutput, requirePlanItem, requireReadyItem } from "../plan-item.js";

type Context = Pick<CoworkContext, "getCoworkerStore">;

/** Sets the landing page that the client sees. An empty address removes it. */
export async function setPortalLanding(
  ctx: Context,
  { itemId, landingUrl }: { itemId: string; landingUrl: string },
): Promise<{ ok: true }> {
  const address = webAddress(landingUrl);
  if (landingUrl.trim() && !address) throw new RpcError("BAD_REQUEST", "Landing URL must be an http(s) URL.");
  await requirePlanItem(ctx, itemId);
  await extendOutput(ctx, itemId, { landingUrl: address });
  return { ok: true };
}

/**
 * Sets the address of the button at the end of a plan. If it is empty, the button uses the plan's address or the
 * organization's own site.
 */
export async function setPlanButton(
  ctx: Context,
  { itemId, buttonUrl }: { itemId: string; buttonUrl: string },
): Promise<{ ok: true }> {
  const address = linkAddress(buttonUrl);
  if (buttonUrl.trim() && !address)
    throw new RpcError("BAD_REQUEST", "The address must begin with https://, mailto: or tel:.");
  await requirePlanItem(ctx, itemId);
  await extendOutput(ctx, itemId, { buttonUrl: address });
  return { ok: true };
}

/** Sets the radio script. An empty text removes it from the client's page. */
export async function setCreativeRadio(
  ctx: Context,
  { itemId, script }: { itemId: string; script: string },
): Promise<{ ok: true }> {
  await requireReadyItem(ctx, itemId);
  await extendOutput(ctx, itemId, { radioScript: script });
  return { ok: true };
}

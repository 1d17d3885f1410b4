/*
 * Makes one background picture for each chosen advertisement format and records them together in
 * the item's output. After the checks, the work goes through `runs`, where an identical request
 * for the same item shares the unfinished run. Inside a run the formats are handled one after
 * another, each generated, downloaded and uploaded before the next begins. The asset list is
 * written only once every format has succeeded, so one failure fails the whole kit.
 */
import { CREATIVE_FORMATS, type CreativeFormat } from "../../../../common/cowork/plans/creative-formats.js";
import type { CreativeAsset } from "../../../../common/cowork/plans/marketing-plan.js";
import { errorMessage } from "../../../lib/log.js";
import { RpcError } from "../../../lib/rpc-error.js";
import type { CoworkContext } from "../../context.js";
import { storedLook } from "../deck/build-presentation.js";
import { extendOutput, requireReadyItem } from "../plan-item.js";
import { portalOf } from "../portal/build-portal.js";
import { fetchAssetBytes } from "./fetch-asset-bytes.js";
import { type MediaServices, requireMediaServices, timeKey } from "./media-services.js";
import { PaidRuns } from "./paid-runs.js";

export interface KitRequest {
  itemId: string;
  brief: string;
  /** Keys of the formats. Empty means all of them. */
  formats?: string[];
}

interface Kit {
  assets: CreativeAsset[];
  html: string | null;
}

/**
 * Applies to each picture's studio call, not to the whole kit.
 */
const IMAGE_TIMES = { timeoutMs: 180_000 };
const UNWANTED = "people, crowds, faces, text, watermark, logo, cartoon, illustration, low quality, blurry";

const runs = new PaidRuns<Kit>();

/**
 * Creates the backgrounds of advertisements. Also returns the client's page with them, or null if no look was chosen
 * for that page yet.
 */
export async function generateCreativeKit(
  ctx: CoworkContext,
  { itemId, brief, formats: keys = [] }: KitRequest,
): Promise<Kit> {
  await requireReadyItem(ctx, itemId);
  const services = requireMediaServices(ctx);
  // Unknown keys drop out, duplicates collapse and the order is that of `CREATIVE_FORMATS`. An
  // empty list selects everything, while a list with only unknown keys selects nothing and is
  // rejected below.
  const formats = CREATIVE_FORMATS.filter(({ key }) => keys.length === 0 || keys.includes(key));
  if (formats.length === 0) throw new RpcError("BAD_REQUEST", "No valid creative formats selected.");
  // Part of the key by which runs are joined, so it holds the resolved formats: an empty selection
  // and a list of all keys count as the same request.
  const input = { brief, formats: formats.map(({ key }) => key) };
  return runs.join(itemId, input, async (statusAfter) => {
    try {
      await extendOutput(ctx, itemId, { creativeStatus: "generating" });
      const assets: CreativeAsset[] = [];
      for (const format of formats) {
        const { key, label, iabSize } = format;
        const url = await makeAdvertisement(services, format, brief, itemId);
        assets.push({ format: key, label, iabSize, url });
      }
      const creativeStatus = statusAfter("ready");
      const item = await extendOutput(ctx, itemId, { creativeAssets: assets, creativeStatus });
      const look = storedLook(item.output);
      return { assets, html: look && portalOf(item, look) };
    } catch (error) {
      // May follow a `statusAfter("ready")` whose write failed. The second call does no harm, as
      // the run's key is already gone from the busy set.
      const creativeStatus = statusAfter("failed");
      // An error from this write is dropped so that the caller gets the one that ended the run.
      await extendOutput(ctx, itemId, { creativeStatus }).catch(() => undefined);
      throw new RpcError("INTERNAL_SERVER_ERROR", `Creative generation failed: ${errorMessage(error)}`);
    }
  });
}

async function makeAdvertisement(
  { studio, cloud, upload }: MediaServices,
  { key, label, iabSize, group, width, height }: CreativeFormat,
  brief: string,
  itemId: string,
): Promise<string> {
  const prompt = `Advertising creative background for a ${group} ad (${label}, ${iabSize}). ${brief}. Clean premium composition with clear negative space for later overlaid copy, product and environment only, no people, no text, no logos.`;
  const image = await studio.run("image", { prompt, negative_prompt: UNWANTED, width, height }, IMAGE_TIMES);
  const name = `creative-${key}-${itemId}-${timeKey()}.png`;
  return (await upload(cloud, name, await fetchAssetBytes(image), "image/png")).url;
}

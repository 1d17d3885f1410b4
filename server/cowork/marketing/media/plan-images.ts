/*
 * Creates the hero picture and the channel pictures of a plan in the background and adds their
 * addresses to the stored output. `generatePlanImages` marks the item in `underWay` and returns
 * without waiting for the pictures, so their outcome shows only in `imagesStatus`. `makeImages`
 * requests them in parallel, and a failed one does not stop the others.
 */
import { CHANNELS, type Channel } from "../../../../common/cowork/plans/marketing-plan.js";
import { readPlan } from "../../../../common/cowork/plans/read-plan.js";
import { isObject, type JsonObject } from "../../../../common/json.js";
import type { CoworkerItem } from "../../../../common/records/cowork.js";
import { errorMessage, logWarning } from "../../../lib/log.js";
import type { CoworkContext, StudioJobs } from "../../context.js";
import { extendOutput, requireReadyPlan } from "../plan-item.js";
import { requireStudio } from "./media-services.js";

const IMAGE_TIMES = { timeoutMs: 300_000, pollMs: 3_000 };

/** Items whose pictures are being created. */
const underWay = new Set<string>();

/** Starts to create the pictures of a plan. Returns the item as it was before. */
export async function generatePlanImages(
  ctx: CoworkContext,
  { itemId }: { itemId: string },
): Promise<Readonly<CoworkerItem>> {
  const item = await requireReadyPlan(ctx, itemId);
  const studio = requireStudio(ctx);
  // Nothing is awaited between this check and the `add`, so two simultaneous calls cannot both
  // start a run.
  if (underWay.has(itemId)) return item;
  underWay.add(itemId);
  try {
    await extendOutput(ctx, itemId, { imagesStatus: "generating" });
  } catch (error) {
    // `makeImages` has not started yet, so its `finally` cannot remove the mark. Left in place, it
    // would make later calls return early.
    underWay.delete(itemId);
    throw error;
  }
  void makeImages(ctx, itemId, studio, item.output).finally(() => underWay.delete(itemId));
  return item;
}

async function makeImages(
  ctx: CoworkContext,
  itemId: string,
  studio: StudioJobs,
  output: JsonObject,
): Promise<void> {
  const { heroImagePrompt, channels } = readPlan(output);
  const make = async (prompt = "") => {
    // Null means that no picture was wanted, whereas an object with an undefined `url` means that
    // one was tried and failed. The count below depends on the difference.
    if (!prompt.trim()) return null;
    const url = await studio.run("image", { prompt }, IMAGE_TIMES).catch(() => undefined);
    return { url };
  };
  try {
    const [hero, ...ofChannels] = await Promise.all([
      make(heroImagePrompt),
      ...CHANNELS.map((channel) => make(channels[channel]?.imagePrompt)),
    ]);
    const started = [hero, ...ofChannels].filter((job) => job != null);
    // Fails only if every requested picture failed: with two prompts, one success is enough for
    // "ready". A plan without prompts also ends as "ready", as `started` is then empty.
    if (started.length > 0 && started.every(({ url }) => url === undefined)) {
      await extendOutput(ctx, itemId, { imagesStatus: "failed" });
      return;
    }
    // `Promise.all` keeps the order of its input, so the index in `CHANNELS` finds the right
    // result.
    const pictures = new Map(CHANNELS.map((channel, index) => [channel, ofChannels[index]?.url]));
    // Merges into the channels as stored now, not into the `output` read before the pictures were
    // made.
    await extendOutput(ctx, itemId, (stored) => ({
      imagesStatus: "ready",
      heroImageUrl: hero?.url,
      channels: withPictures(stored.channels, pictures),
    }));
  } catch (error) {
    logWarning("coworker", `plan images failed: ${errorMessage(error)}`);
    await extendOutput(ctx, itemId, { imagesStatus: "failed" }).catch(() => undefined);
  }
}

/** Adds the new pictures to the channels. A channel without a new picture keeps its old one. */
function withPictures(channels: unknown, pictures: ReadonlyMap<Channel, string | undefined>): unknown {
  if (!isObject(channels)) return channels;
  const changed = [...pictures].flatMap(([channel, imageUrl]) => {
    const plan = channels[channel];
    return imageUrl && isObject(plan) ? [[channel, { ...plan, imageUrl }]] : [];
  });
  return { ...channels, ...Object.fromEntries(changed) };
}

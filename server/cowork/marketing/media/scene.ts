/*
 * Makes a six-second film for a slide's background from a still picture, which also becomes the
 * film's poster. Requests with the same item, slot, prompt and model share one unfinished run. A
 * run generates the still, animates it, copies both files to the upload service, stores their
 * addresses under names that begin with the slot, and builds the presentation from the updated
 * output.
 */
import { errorMessage } from "../../../lib/log.js";
import { RpcError } from "../../../lib/rpc-error.js";
import type { CoworkContext } from "../../context.js";
import { deckOf } from "../deck/build-presentation.js";
import { extendOutput, requireReadyPlan } from "../plan-item.js";
import { fetchAssetBytes } from "./fetch-asset-bytes.js";
import { type MediaServices, requireMediaServices, timeKey } from "./media-services.js";
import { PaidRuns } from "./paid-runs.js";

export interface SceneRequest {
  itemId: string;
  /** The slide that has the film as its background. */
  slot: "hero" | "close";
  prompt: string;
  model?: string;
}

interface Scene {
  videoUrl: string;
  posterUrl: string;
}

const DEFAULT_MODEL = "veo-fast";
const STILL_TIMES = { timeoutMs: 180_000 };
const VIDEO_TIMES = { timeoutMs: 600_000 };
const UNWANTED = "people, crowds, text, watermark, logo, cartoon, illustration, low quality, blurry";
const MOTION =
  "Slow cinematic camera motion, gentle continuous drift, subtle atmospheric movement, smooth photorealistic cinemagraph, no people, no text. Scene: ";

const runs = new PaidRuns<Scene & { html: string | null }>();

/**
 * Creates the film behind a slide. Also returns the presentation with the new film, or null if there is no presentation
 * yet.
 */
export async function generatePresentationAsset(
  ctx: CoworkContext,
  { itemId, slot, prompt, model: wanted }: SceneRequest,
): Promise<Scene & { html: string | null }> {
  await requireReadyPlan(ctx, itemId);
  const services = requireMediaServices(ctx);
  // Resolved before joining, so a request with a missing or blank model shares a run with one that
  // names the default.
  const model = wanted?.trim() || DEFAULT_MODEL;
  // The slot is part of the input, so both slides of an item can be in progress at once although
  // they share `assetStatus`. If "hero" ends while "close" is still running, `statusAfter` returns
  // "generating", and "close" then writes the final status.
  return runs.join(itemId, { slot, prompt, model }, async (statusAfter) => {
    try {
      await extendOutput(ctx, itemId, { assetStatus: "generating" });
      // Film and poster share this key and differ only in their extension.
      const key = `${slot}-${itemId}-${timeKey()}`;
      const scene = await generateSceneVideo({ ...services, key, prompt, model });
      const { output } = await extendOutput(ctx, itemId, {
        [`${slot}VideoUrl`]: scene.videoUrl,
        [`${slot}PosterUrl`]: scene.posterUrl,
        assetStatus: statusAfter("ready"),
      });
      return { ...scene, html: deckOf(output) };
    } catch (error) {
      // Stays "generating" if another run of this item is unfinished, so one failed slide does not
      // hide the other's progress.
      const assetStatus = statusAfter("failed");
      await extendOutput(ctx, itemId, { assetStatus }).catch(() => undefined);
      throw new RpcError("INTERNAL_SERVER_ERROR", `Scene generation failed: ${errorMessage(error)}`);
    }
  });
}

async function generateSceneVideo({
  studio,
  cloud,
  upload,
  key,
  prompt,
  model,
}: MediaServices & { key: string; prompt: string; model: string }): Promise<Scene> {
  const image = await studio.run(
    "image",
    { prompt, negative_prompt: UNWANTED, size: "landscape_16_9" },
    STILL_TIMES,
  );
  // Needs the still's result as its input, so the two studio calls cannot run in parallel.
  const video = await studio.run(
    "video",
    { image, prompt: MOTION + prompt, model, duration: "6s", aspect: "16:9" },
    VIDEO_TIMES,
  );
  // Both downloads must succeed before either upload starts, so a failed download leaves no lone
  // film or poster behind.
  const [film, poster] = await Promise.all([fetchAssetBytes(video), fetchAssetBytes(image)]);
  const [{ url: videoUrl }, { url: posterUrl }] = await Promise.all([
    upload(cloud, `${key}.mp4`, film, "video/mp4"),
    upload(cloud, `${key}.png`, poster, "image/png"),
  ]);
  return { videoUrl, posterUrl };
}

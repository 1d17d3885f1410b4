/*
 * Decides which preview a chip's form shows and under which heading. chipPreviewState reduces the
 * server's answer to one state, and previewToShow turns that state into the picture to use.
 */
import { counted } from "../../kit/counted.js";
import type { RpcOutputs } from "../../kit/rpc.js";

export type ChipPreview = RpcOutputs["capabilities"]["preview"];

export type PreviewState = "previous" | "yours" | "making" | "failed" | "offer" | "example" | "empty";

export const PREVIEW_HEADINGS: Readonly<Record<Exclude<PreviewState, "empty">, string>> = {
  yours: "What you'll get · your brand",
  offer: "What you'll get · example",
  example: "What you'll get · example",
  making: "Making your preview",
  previous: "What you'll get · previous version",
  failed: "What you'll get",
};

export function chipPreviewState(preview: ChipPreview | undefined): PreviewState {
  if (!preview) return "empty";
  const { own, canMake, reviewSample } = preview;
  // The order matters: a preview of the user's own wins over the sample, even when it is stale. A
  // failed one that can't be made again is treated like none, so the sample is shown if there is
  // one.
  if (own?.status === "ready") return own.stale ? "previous" : "yours";
  if (own?.status === "making") return "making";
  if (own?.status === "failed" && canMake) return "failed";
  if (!own && canMake) return "offer";
  return reviewSample ? "example" : "empty";
}

/**
 * Returns which preview to show: the user's own, or the one that was made for the chip's review. Null if there is none.
 */
export function previewToShow(
  state: PreviewState,
  preview: ChipPreview | undefined,
): "own" | "review" | null {
  if (state === "yours" || state === "previous") return "own";
  // While the user's own preview is being made, has failed or is only on offer, the sample stands
  // in.
  return state !== "empty" && preview?.reviewSample ? "review" : null;
}

export function minutesText(seconds: number): string {
  // At least one minute, so 20 seconds gives 1 rather than 0, and 90 seconds gives 2.
  const minutes = Math.max(1, Math.round(seconds / 60));
  return counted(minutes, "minute");
}

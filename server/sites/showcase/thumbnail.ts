import { errorMessage, log } from "../../lib/log.js";
import { anObject } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { failureOf } from "../../store/cloud/cloud-error.js";
import type { CloudAccess } from "../../store/context.js";

const TAG = "showcase-thumbnail";
const LIMIT_MS = 45_000;
const MAX_SLUG_LENGTH = 100;

export function thumbnailKey(slug: string, version: number): string {
  const name = slug
    .toLowerCase()
    .replace(/[^a-z0-9_.-]/g, "-")
    .replace(/\.{2,}/g, ".")
    .replace(/^[^a-z0-9]+/, "")
    .slice(0, MAX_SLUG_LENGTH);
  return `showcase-thumbnails/${name || "design"}/v${version}.jpg`;
}

/** Lets the team cloud take a picture of a published page, and returns the picture's address. Null if that fails. */
export async function captureShowcaseThumbnail({
  brain,
  previewUrl,
  key,
  expect,
}: {
  brain: CloudAccess;
  previewUrl: string;
  key: string;
  /** A text by which the cloud recognizes that the new page is shown. */
  expect: string;
}): Promise<string | null> {
  try {
    const answer = await askCloud(brain, "/api/thumbnails", anObject(), {
      method: "POST",
      json: { url: previewUrl, key, expect },
      silenceMs: LIMIT_MS,
      explain: failureOf("capture"),
    });
    if (answer.verified === false)
      log(TAG, `${key}: page never matched "${expect}" — thumbnail may be stale`, "warn");
    return typeof answer.url === "string" ? answer.url : null;
  } catch (error) {
    log(TAG, errorMessage(error), "warn");
    return null;
  }
}

import { isObject } from "../../../common/json.js";
import { errorMessage, log } from "../../lib/log.js";
import type { CloudConnection } from "../../store/cloud/cloud-api.js";
import { cloudFetch, jsonRequest } from "../../store/cloud/cloud-fetch.js";
import { brainResponseError } from "../publish/design-object.js";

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

/** Lets the team cloud take a picture of a published page. Null when it can't. */
export async function captureShowcaseThumbnail({
  brain,
  previewUrl,
  key,
  expect,
}: {
  brain: CloudConnection;
  previewUrl: string;
  key: string;
  /** A text that the page shows once it is the new one. */
  expect: string;
}): Promise<string | null> {
  try {
    const request = {
      ...jsonRequest("POST", { url: previewUrl, key, expect }),
      signal: AbortSignal.timeout(LIMIT_MS),
    };
    const response = await cloudFetch(brain, `${brain.baseUrl}/api/thumbnails`, request);
    if (!response.ok) throw await brainResponseError("capture", brain, response);
    const answer: unknown = await response.json();
    if (!isObject(answer)) return null;
    if (answer.verified === false)
      log(TAG, `${key}: page never matched "${expect}" — thumbnail may be stale`, "warn");
    return typeof answer.url === "string" ? answer.url : null;
  } catch (error) {
    log(TAG, errorMessage(error), "warn");
    return null;
  }
}

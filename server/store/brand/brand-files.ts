import { FILE } from "../cloud/answer-shapes.js";
import { askCloud } from "../cloud/ask-cloud.js";
import { nullIfMissing } from "../cloud/cloud-error.js";
import type { CloudAccess } from "../context.js";

export type BrandFileKind = "logo" | "email-template";

export interface BrandFile {
  bytes: Uint8Array;
  /** As the cloud calls it; the empty text when it doesn't say. */
  type: string;
}

/** Null when the organization has no such file. */
export type FetchBrandFile = (kind: BrandFileKind) => Promise<BrandFile | null>;

const LIMIT_MS = 15_000;

/** Gets the files of the brand that belongs to this access, and of no other. */
export function brandFileFetcher(cloud: CloudAccess | null): FetchBrandFile {
  return async (kind) => {
    if (!cloud) return null;
    const own = { ...cloud };
    // A template for mails is a page itself.
    const request = { silenceMs: LIMIT_MS, mayBePage: kind === "email-template" };
    const file = await nullIfMissing(askCloud(own, `/api/org-brand/files/${kind}`, FILE, request));
    if (!file) return null;
    // A renewed token can be that of somebody who has signed in meanwhile, for another organization.
    if (own.apiToken !== cloud.apiToken)
      throw new Error(`brand ${kind} fetch failed: signed in anew meanwhile`);
    return { bytes: file.bytes, type: file.headers.get("content-type") ?? "" };
  };
}

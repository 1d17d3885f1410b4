import { FILE } from "../cloud/answer-shapes.js";
import { askCloud } from "../cloud/ask-cloud.js";
import { nullIfMissing } from "../cloud/cloud-error.js";
import type { CloudAccess } from "../context.js";

export type BrandFileKind = "logo" | "email-template";

export interface BrandFile {
  bytes: Uint8Array;
  /** The content type that the cloud reports. Empty if it reports none. */
  type: string;
}

/** Fetches a file of the brand. Null if the organization has no such file. */
export type FetchBrandFile = (kind: BrandFileKind) => Promise<BrandFile | null>;

const LIMIT_MS = 15_000;

/**
 * Returns a function that fetches the brand's files with this access. It throws instead of returning another
 * organization's file.
 */
export function brandFileFetcher(cloud: CloudAccess | null): FetchBrandFile {
  return async (kind) => {
    if (!cloud) return null;
    const own = { ...cloud };
    // The template for mails is an HTML page. For any other file, a page would count as an error.
    const request = { silenceMs: LIMIT_MS, mayBePage: kind === "email-template" };
    const file = await nullIfMissing(askCloud(own, `/api/org-brand/files/${kind}`, FILE, request));
    if (!file) return null;
    // Reject the file if the token was renewed, because the new one may belong to another organization that the user
    // has signed in to in the meantime.
    if (own.apiToken !== cloud.apiToken)
      throw new Error(`brand ${kind} fetch failed: signed in anew meanwhile`);
    return { bytes: file.bytes, type: file.headers.get("content-type") ?? "" };
  };
}

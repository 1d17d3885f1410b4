import { cloudFetch } from "../cloud/cloud-fetch.js";
import { withoutTrailingSlashes } from "../cloud/platform-cloud-config.js";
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
    const address = `${withoutTrailingSlashes(own.workersUrl)}/api/org-brand/files/${kind}`;
    const signal = AbortSignal.timeout(LIMIT_MS);
    const response = await cloudFetch(own, address, { signal });
    if (response.status === 404) return null;
    if (!response.ok) throw new Error(`brand ${kind} fetch failed: HTTP ${response.status}`);
    const bytes = new Uint8Array(await response.arrayBuffer());
    // A renewed token can be that of somebody who has signed in meanwhile, for another organization.
    if (own.apiToken !== cloud.apiToken)
      throw new Error(`brand ${kind} fetch failed: signed in anew meanwhile`);
    return { bytes, type: response.headers.get("content-type") ?? "" };
  };
}

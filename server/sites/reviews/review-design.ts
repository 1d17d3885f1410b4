import { logWarning } from "../../lib/log.js";
import { addressPart } from "../../lib/plain-name.js";
import { cloudFetch, jsonRequest } from "../../store/cloud/cloud-fetch.js";
import { withoutTrailingSlashes } from "../../store/cloud/platform-cloud-config.js";
import type { CloudAccess } from "../../store/context.js";
import { hashPassword } from "./review-password.js";

export interface ReviewDesign {
  projectSlug: string;
  cardId: string;
  /** Empty takes the password away; without one the team cloud keeps what it has. */
  reviewPassword?: string;
}

/** What tells the team cloud which design a client reviews. The password itself never leaves. */
export async function reviewDesignRequest(
  { workersUrl }: Pick<CloudAccess, "workersUrl">,
  id: string,
  { reviewPassword, ...design }: ReviewDesign,
): Promise<{ url: string } & ReturnType<typeof jsonRequest>> {
  const reviewPasswordHash = reviewPassword ? await hashPassword(reviewPassword) : null;
  return {
    url: `${withoutTrailingSlashes(workersUrl)}/api/review-designs/${addressPart(id, "client")}`,
    ...jsonRequest("PUT", { ...design, ...(reviewPassword !== undefined && { reviewPasswordHash }) }),
  };
}

export async function registerReviewDesign(
  cloud: CloudAccess,
  id: string,
  design: ReviewDesign,
): Promise<void> {
  const { url, ...init } = await reviewDesignRequest(cloud, id, design);
  const response = await cloudFetch(cloud, url, init);
  await response.body?.cancel();
  if (!response.ok) logWarning("reviews", `review_designs upsert failed for ${id}: HTTP ${response.status}`);
}

import { addressPart } from "../../lib/plain-name.js";
import { NOTHING } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import type { CloudAccess } from "../../store/context.js";
import { hashPassword } from "./review-password.js";

export interface ReviewDesign {
  projectSlug: string;
  cardId: string;
  /** An empty password removes the current one. Undefined keeps it. */
  reviewPassword?: string;
}

/**
 * Returns the request that tells the team cloud which design a client reviews. It contains only a hash of the password.
 */
export async function reviewDesignBody({ reviewPassword, ...design }: ReviewDesign): Promise<object> {
  const reviewPasswordHash = reviewPassword ? await hashPassword(reviewPassword) : null;
  return { ...design, ...(reviewPassword !== undefined && { reviewPasswordHash }) };
}

export async function registerReviewDesign(
  cloud: CloudAccess,
  id: string,
  design: ReviewDesign,
): Promise<void> {
  const request = { method: "PUT", json: await reviewDesignBody(design) };
  await askCloud(cloud, `/api/review-designs/${addressPart(id, "client")}`, NOTHING, request);
}

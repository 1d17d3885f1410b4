import { addressPart } from "../../lib/plain-name.js";
import { NOTHING } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import type { CloudAccess } from "../../store/context.js";
import { hashPassword } from "./review-password.js";

export interface ReviewDesign {
  projectSlug: string;
  cardId: string;
  /** Empty takes the password away; without one the team cloud keeps what it has. */
  reviewPassword?: string;
}

/** What tells the team cloud which design a client reviews. The password itself never leaves. */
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

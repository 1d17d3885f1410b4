import type { ReviewComment } from "../../../common/reviews/comment.js";
import { addressPart } from "../../lib/plain-name.js";
import { type CloudConnection, cloudGet, cloudRequest } from "../../store/cloud/cloud-api.js";
import { readComments } from "./read-comments.js";

const COMMENTS = "/api/review-comments";

/** One version of a design, or a live site, by the slug of its project. */
export interface ReviewedVersion {
  projectSlug: string;
  designCardId: string;
  version: number;
}

export type ReviewStatus = ReviewComment["status"];

export async function commentsOf(
  cloud: CloudConnection,
  { projectSlug, designCardId, version }: ReviewedVersion,
): Promise<ReviewComment[]> {
  const query = new URLSearchParams({ projectSlug, designCardId, version: String(version) });
  return readComments(await cloudGet(cloud, `${COMMENTS}?${query}`));
}

/** The first comments of all threads, across all projects. */
export async function openRequests(
  cloud: CloudConnection,
  status: ReviewStatus | "all",
): Promise<ReviewComment[]> {
  return readComments(await cloudGet(cloud, `${COMMENTS}/active?status=${status}`));
}

export function addComment(cloud: CloudConnection, comment: object): Promise<unknown> {
  return cloudRequest(cloud, COMMENTS, "POST", comment);
}

export function setCommentStatus(cloud: CloudConnection, id: string, status: ReviewStatus): Promise<unknown> {
  return cloudRequest(cloud, `${COMMENTS}/${addressPart(id)}`, "PATCH", { status });
}

/** Of a thread's first comment everything else in it goes as well. */
export function removeComment(cloud: CloudConnection, id: string): Promise<unknown> {
  return cloudRequest(cloud, `${COMMENTS}/${addressPart(id)}`, "DELETE");
}

export function removeFile(cloud: CloudConnection, id: string): Promise<unknown> {
  return cloudRequest(cloud, `/api/review-files/${addressPart(id)}`, "DELETE");
}

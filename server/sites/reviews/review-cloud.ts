import type { ReviewComment } from "../../../common/reviews/comment.js";
import { addressPart } from "../../lib/plain-name.js";
import { RpcError } from "../../lib/rpc-error.js";
import { type CloudConnection, cloudGet, cloudRequest } from "../../store/cloud/cloud-api.js";
import { CloudSilentError } from "../../store/cloud/cloud-fetch.js";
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

/** Fails with TIMEOUT for a silent cloud: it will be so for the next comment, too. */
export async function setCommentStatus(
  cloud: CloudConnection,
  id: string,
  status: ReviewStatus,
): Promise<unknown> {
  try {
    return await cloudRequest(cloud, `${COMMENTS}/${addressPart(id)}`, "PATCH", { status });
  } catch (error) {
    throw error instanceof CloudSilentError ? new RpcError("TIMEOUT", error.message) : error;
  }
}

/** Of a thread's first comment everything else in it goes as well. */
export function removeComment(cloud: CloudConnection, id: string): Promise<unknown> {
  return cloudRequest(cloud, `${COMMENTS}/${addressPart(id)}`, "DELETE");
}

export function removeFile(cloud: CloudConnection, id: string): Promise<unknown> {
  return cloudRequest(cloud, `/api/review-files/${addressPart(id)}`, "DELETE");
}

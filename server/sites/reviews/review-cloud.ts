import type { ReviewComment } from "../../../common/reviews/comment.js";
import { addressPart } from "../../lib/plain-name.js";
import { ANYTHING, aList } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import type { CloudAccess } from "../../store/context.js";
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
  cloud: CloudAccess,
  { projectSlug, designCardId, version }: ReviewedVersion,
): Promise<ReviewComment[]> {
  const query = new URLSearchParams({ projectSlug, designCardId, version: String(version) });
  return readComments(await askCloud(cloud, `${COMMENTS}?${query}`, aList()));
}

/** The first comments of all threads, across all projects. */
export async function openRequests(
  cloud: CloudAccess,
  status: ReviewStatus | "all",
): Promise<ReviewComment[]> {
  return readComments(await askCloud(cloud, `${COMMENTS}/active?status=${status}`, aList()));
}

export function addComment(cloud: CloudAccess, comment: object): Promise<unknown> {
  return change(cloud, "POST", COMMENTS, comment);
}

export function setCommentStatus(cloud: CloudAccess, id: string, status: ReviewStatus): Promise<unknown> {
  return change(cloud, "PATCH", `${COMMENTS}/${addressPart(id)}`, { status });
}

/** Of a thread's first comment everything else in it goes as well. */
export function removeComment(cloud: CloudAccess, id: string): Promise<unknown> {
  return change(cloud, "DELETE", `${COMMENTS}/${addressPart(id)}`);
}

export function removeFile(cloud: CloudAccess, id: string): Promise<unknown> {
  return change(cloud, "DELETE", `/api/review-files/${addressPart(id)}`);
}

function change(cloud: CloudAccess, method: string, path: string, json?: object): Promise<unknown> {
  return askCloud(cloud, path, ANYTHING, { method, json });
}

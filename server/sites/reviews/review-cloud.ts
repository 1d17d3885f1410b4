import { outsideText } from "../../../common/outside/words.js";
import type { ReviewComment } from "../../../common/reviews/comment.js";
import { addressPart } from "../../lib/plain-name.js";
import { ANYTHING, aList } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { isMadeSince, isSameText, makeOnce } from "../../store/cloud/make-once.js";
import type { CloudAccess } from "../../store/context.js";
import { readComments } from "./read-comments.js";

const COMMENTS = "/api/review-comments";

/** A version of a design, or a live site, that clients review. */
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

/** Returns the first comment of each thread with this status, from all projects. */
export async function openRequests(
  cloud: CloudAccess,
  status: ReviewStatus | "all",
): Promise<ReviewComment[]> {
  return readComments(await askCloud(cloud, `${COMMENTS}/active?status=${status}`, aList()));
}

export interface NewComment extends ReviewedVersion {
  clientSlug: string;
  body: string;
  threadRootId?: string | undefined;
}

/** Writes a comment as the team. A repeated request must not send the client the same reply twice. */
export function addComment(cloud: CloudAccess, comment: NewComment): Promise<unknown> {
  const { threadRootId = null, body } = comment;
  const isSent = (other: ReviewComment) =>
    other.author_kind === "team" &&
    other.thread_root_id === threadRootId &&
    isSameText(other.body, outsideText(body));
  return makeOnce<unknown>(cloud, {
    dedupeKey: ["review comment", comment],
    make: () => change(cloud, "POST", COMMENTS, comment),
    find: async (since) =>
      (await commentsOf(cloud, comment)).find(
        (other) => isSent(other) && isMadeSince(other.created_at, since),
      ) ?? null,
  });
}

export function setCommentStatus(cloud: CloudAccess, id: string, status: ReviewStatus): Promise<unknown> {
  return change(cloud, "PATCH", `${COMMENTS}/${addressPart(id)}`, { status });
}

/** Deletes a comment. If it is the first one of a thread, the whole thread is deleted. */
export function removeComment(cloud: CloudAccess, id: string): Promise<unknown> {
  return change(cloud, "DELETE", `${COMMENTS}/${addressPart(id)}`);
}

export function removeFile(cloud: CloudAccess, id: string): Promise<unknown> {
  return change(cloud, "DELETE", `/api/review-files/${addressPart(id)}`);
}

function change(cloud: CloudAccess, method: string, path: string, json?: object): Promise<unknown> {
  return askCloud(cloud, path, ANYTHING, { method, json });
}

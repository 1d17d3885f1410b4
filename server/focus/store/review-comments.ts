/*
 * Adds, edits and marks the review comments of a session, in the session object itself. New
 * comments are built by `pendingComment` and stay pending until `markReviewSent` changes them.
 */
import { randomUUID } from "node:crypto";
import {
  type FocusReviewComment,
  type FocusSession,
  MAX_REVIEW_COMMENTS,
} from "../../../common/records/focus-session.js";
import { findMember } from "./find-member.js";

export type NewReviewComment = Pick<
  FocusReviewComment,
  "path" | "startLine" | "endLine" | "anchor" | "body"
> &
  Partial<Pick<FocusReviewComment, "suggestion" | "linesHash">>;

/**
 * Throws if there is no room, whereas `addReviewComments` leaves out what doesn't fit and reports
 * the number added.
 */
export function addReviewComment(session: FocusSession, comment: NewReviewComment, now: string): void {
  if (session.reviewComments.length >= MAX_REVIEW_COMMENTS)
    throw new Error(`The review is full (${MAX_REVIEW_COMMENTS} comments max)`);
  session.reviewComments.push(pendingComment(comment, now));
}

/** Adds comments until the session has the maximum number, and returns how many were added. */
export function addReviewComments(
  session: FocusSession,
  comments: readonly NewReviewComment[],
  by: string,
  now: string,
): number {
  // `Math.max` matters if the session is already over the limit. With two too many, `slice(0, -2)`
  // would add all but the last two comments instead of none.
  const fitting = comments.slice(0, Math.max(0, MAX_REVIEW_COMMENTS - session.reviewComments.length));
  session.reviewComments.push(...fitting.map((comment) => ({ ...pendingComment(comment, now), by })));
  return fitting.length;
}

/**
 * The spread comes first, so an `id` or `status` that slipped in with the input can't replace the
 * values set here.
 */
function pendingComment(comment: NewReviewComment, now: string): FocusReviewComment {
  return { ...comment, id: randomUUID(), status: "pending", createdAt: now };
}

/** A `suggestion` of null removes the comment's suggestion. */
export function updateReviewComment(
  session: FocusSession,
  commentId: string,
  { body, suggestion }: { body?: string; suggestion?: string | null },
): void {
  const comment = findMember(session.reviewComments, commentId, "Review comment");
  comment.body = body ?? comment.body;
  // Null deletes the field, undefined keeps the old suggestion, and an empty string is stored as a
  // suggestion.
  if (suggestion === null) delete comment.suggestion;
  else comment.suggestion = suggestion ?? comment.suggestion;
}

/**
 * Ids that match no comment are ignored. A comment that was already sent gets the new time.
 */
export function markReviewSent(session: FocusSession, commentIds: readonly string[], now: string): void {
  for (const comment of session.reviewComments) {
    if (!commentIds.includes(comment.id)) continue;
    comment.status = "sent";
    comment.sentAt = now;
  }
}

import type { ReviewComment } from "../../../common/reviews/comment.js";
import { readStored, writeStored } from "../../shell/stored.js";

/** A version of a published design. For each version, a marker stores which comments the user has seen. */
export interface ReviewedDesign {
  projectSlug: string;
  designCardId: string;
  version: number;
}

const keyOf = ({ projectSlug, designCardId, version }: ReviewedDesign) =>
  `voxbury:reviewSeen:${projectSlug}:${designCardId}:v${version}`;

/**
 * Returns the time up to which the user has seen the client's comments. On the first visit this is now, so nothing
 * counts as new.
 */
export function readSeenMarker(design: ReviewedDesign): string {
  const stored = readStored(keyOf(design));
  if (stored) return stored;
  const now = new Date().toISOString();
  writeStored(keyOf(design), now);
  return now;
}

/** Moves the marker forward to the client's newest comment, but never back. */
export function markSeen(design: ReviewedDesign, comments: readonly ReviewComment[]): void {
  const stored = readStored(keyOf(design)) ?? "";
  let newest = stored;
  for (const comment of clientComments(comments)) {
    if (isLater(comment.created_at, newest)) newest = comment.created_at;
  }
  if (newest !== stored) writeStored(keyOf(design), newest);
}

export function countNew(comments: readonly ReviewComment[], marker: string): number {
  return clientComments(comments).filter(({ created_at }) => isLater(created_at, marker)).length;
}

function clientComments(comments: readonly ReviewComment[]): readonly ReviewComment[] {
  return comments.filter(({ author_kind }) => author_kind === "client");
}

/** Any time is later than an empty `than`. */
function isLater(time: string, than: string): boolean {
  return Date.parse(time) > (Date.parse(than) || 0);
}

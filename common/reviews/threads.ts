import type { ReviewComment } from "./comment.js";

export interface ReviewThread {
  root: ReviewComment;
  /** Oldest first. */
  replies: ReviewComment[];
}

const byTime = (a: ReviewComment, b: ReviewComment) =>
  a.created_at < b.created_at ? -1 : a.created_at > b.created_at ? 1 : 0;

/** Newest thread first. A reply whose thread is gone has no place. */
export function groupReviewThreads(comments: readonly ReviewComment[]): ReviewThread[] {
  const roots = comments.filter(({ thread_root_id }) => thread_root_id === null);
  const threads = new Map(roots.map((root): [string, ReviewThread] => [root.id, { root, replies: [] }]));
  for (const comment of comments) {
    if (comment.thread_root_id !== null) threads.get(comment.thread_root_id)?.replies.push(comment);
  }
  for (const { replies } of threads.values()) replies.sort(byTime);
  return [...threads.values()].sort((a, b) => byTime(b.root, a.root));
}

/** What was written in some threads, each known by the id of its first comment. */
export function threadComments(
  comments: readonly ReviewComment[],
  threadIds: readonly string[],
): ReviewComment[] {
  const wanted = new Set(threadIds);
  return comments.filter(
    ({ id, thread_root_id: rootId }) => wanted.has(id) || (rootId !== null && wanted.has(rootId)),
  );
}

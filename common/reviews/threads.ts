import type { ReviewComment } from "./comment.js";

export interface ReviewThread {
  root: ReviewComment;
  /** Oldest first. */
  replies: ReviewComment[];
}

const byTime = (a: ReviewComment, b: ReviewComment) =>
  a.created_at < b.created_at ? -1 : a.created_at > b.created_at ? 1 : 0;

/** Groups comments into threads, with the newest thread first. Leaves out replies whose thread no longer exists. */
export function groupReviewThreads(comments: readonly ReviewComment[]): ReviewThread[] {
  const roots = comments.filter(({ thread_root_id }) => thread_root_id === null);
  const threads = new Map(roots.map((root): [string, ReviewThread] => [root.id, { root, replies: [] }]));
  for (const comment of comments) {
    if (comment.thread_root_id !== null) threads.get(comment.thread_root_id)?.replies.push(comment);
  }
  for (const { replies } of threads.values()) replies.sort(byTime);
  return [...threads.values()].sort((a, b) => byTime(b.root, a.root));
}

/** Returns all comments in the given threads. A thread's id is that of its first comment. */
export function threadComments(
  comments: readonly ReviewComment[],
  threadIds: readonly string[],
): ReviewComment[] {
  const wanted = new Set(threadIds);
  return comments.filter(
    ({ id, thread_root_id: rootId }) => wanted.has(id) || (rootId !== null && wanted.has(rootId)),
  );
}

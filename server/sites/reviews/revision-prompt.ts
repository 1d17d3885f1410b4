/*
 * Builds the text that a revision session starts with, grouping a flat list of comments into
 * numbered threads.
 */
import type { ReviewComment } from "../../../common/reviews/comment.js";
import { QUOTE_RULE, REVIEWED } from "../../../common/reviews/prompt-text.js";
import { numberedThreads } from "./thread-lines.js";

interface ReviewedVersion {
  version: number;
  comments: readonly ReviewComment[];
}

/** Returns the prompt that asks a design's agent to apply the comments that the user has chosen. */
export function reviewCommentsPrompt({ version, comments }: ReviewedVersion): string {
  const threads = new Map<string, ReviewComment[]>();
  for (const comment of comments) {
    // A comment that starts a thread has no root id, so its own id is the key. Comments a, b (root
    // a) and c give the threads [a, b] and [c].
    const key = comment.thread_root_id ?? comment.id;
    threads.set(key, [...(threads.get(key) ?? []), comment]);
  }
  return [
    `${REVIEWED}${version} of this design and left the review comments below.`,
    "Apply the requested changes to the design files in `output/`. Do not republish; the operator will review and publish.",
    QUOTE_RULE,
    "",
    ...numberedThreads([...threads.values()]),
  ]
    .join("\n")
    .trimEnd();
}

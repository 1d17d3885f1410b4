import { type DesignLink, notesData } from "../design-link.js";
import type { Card } from "../records/board.js";

/** What a client has asked for, as the card knows it that was made of it. */
export interface CardRequest {
  /** Of the review, or of the first thread. */
  id: string;
  /** The comments that began the threads. All of them are closed with the card. */
  threadIds: string[];
  /** The card of a whole review is never taken for that of one of its threads. */
  isReview: boolean;
}

/** A version of a design, or a live site, on which a client has commented. */
interface Commented {
  projectSlug: string;
  clientSlug: string;
  designCardId: string;
  version: number;
}

/** The notes of a card that is made of single threads. */
export function threadNotes(threads: Commented & { threadIds: readonly string[] }): string {
  const { projectSlug, clientSlug, designCardId, version, threadIds } = threads;
  const threadOf = (threadId: string) => ({ projectSlug, clientSlug, version, threadId });
  const [first = ""] = threadIds;
  return JSON.stringify({
    feedbackId: first,
    feedbackIds: threadIds,
    reviewThreadIds: threadIds,
    designLink: { designCardId, version },
    reviewThread: threadOf(first),
    reviewThreads: threadIds.map(threadOf),
  });
}

/** The notes of a card that is made of a whole review. */
export function reviewNotes(review: {
  id: string;
  threadIds: readonly string[];
  /** Not of a design whose card is gone. */
  designLink?: DesignLink & { pageUrl: string };
}): string {
  const { id: feedbackId, threadIds: reviewThreadIds, designLink } = review;
  return JSON.stringify({ feedbackId, reviewThreadIds, designLink });
}

/** Null for a card that no client has asked for. Cards of all ages count, and older ones note less. */
export function cardRequest(card: Pick<Card, "notes">): CardRequest | null {
  const { feedbackId, feedbackIds, reviewThreadIds, reviewThreads, reviewThread } = notesData(card.notes);
  const ofThreads = [...listOf(feedbackIds), ...[...listOf(reviewThreads), reviewThread].map(threadIdOf)];
  const threadIds = [...new Set([...listOf(reviewThreadIds), ...ofThreads].filter(isId))];
  if (feedbackId === undefined && threadIds.length === 0) return null;
  const id = isId(feedbackId) ? feedbackId : (threadIds[0] ?? "");
  return { id, threadIds, isReview: !ofThreads.some(isId) };
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const threadIdOf = (thread: unknown): unknown => Object(thread).threadId;
const isId = (value: unknown): value is string => typeof value === "string" && value !== "";

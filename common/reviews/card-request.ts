import { type DesignLink, notesData, splitNotes } from "../design-link.js";
import type { Card } from "../records/board.js";

/** A client's request, as stored on the card that was created from it. */
export interface CardRequest {
  /** The id of the review, or of the first thread. */
  id: string;
  /** The ids of the threads' first comments. All of these threads are closed together with the card. */
  threadIds: string[];
  /** Whether the card is for a whole review. It then never counts as the card of a single thread. */
  isReview: boolean;
}

/** A version of a design, or a live site, on which a client has commented. */
interface Commented {
  projectSlug: string;
  clientSlug: string;
  designCardId: string;
  version: number;
}

/** Returns the notes of a card that is created from single threads. */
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

/** Returns the notes of a card that is created from a whole review. */
export function reviewNotes(review: {
  id: string;
  threadIds: readonly string[];
  /** Absent if the design's card no longer exists. */
  designLink?: DesignLink & { pageUrl: string };
}): string {
  const { id: feedbackId, threadIds: reviewThreadIds, designLink } = review;
  return JSON.stringify({ feedbackId, reviewThreadIds, designLink });
}

/** Reads a client's request from a card's notes. Null if there is none. Older cards store fewer fields. */
export function cardRequest(card: Pick<Card, "notes">): CardRequest | null {
  const { feedbackId, feedbackIds, reviewThreadIds, reviewThreads, reviewThread } = notesData(card.notes);
  const ofThreads = [...listOf(feedbackIds), ...[...listOf(reviewThreads), reviewThread].map(threadIdOf)];
  const threadIds = [...new Set([...listOf(reviewThreadIds), ...ofThreads].filter(isId))];
  if (feedbackId === undefined && threadIds.length === 0) return null;
  const id = isId(feedbackId) ? feedbackId : (threadIds[0] ?? "");
  return { id, threadIds, isReview: !ofThreads.some(isId) };
}

/** Returns what people have written in a card's notes, without the request that `threadNotes` and `reviewNotes` store. */
export function writtenNotes(notes: string): string {
  const { data, words } = splitNotes(notes);
  return cardRequest({ notes: data }) ? words.replace(/^\n[^\S\n]*\n/, "") : notes;
}

/** Replaces what people have written in a card's notes, and keeps the request. */
export function withWrittenNotes(notes: string, written: string): string {
  const { data } = splitNotes(notes);
  if (!cardRequest({ notes: data })) return written;
  return written ? `${data}\n\n${written}` : data;
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const threadIdOf = (thread: unknown): unknown => Object(thread).threadId;
const isId = (value: unknown): value is string => typeof value === "string" && value !== "";

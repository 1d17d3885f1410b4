import type { InboxPage, InboxThread } from "../../../../common/mail/inbox.js";
import type { Triage } from "../inbox-view.js";

/** The threads of a search that were read so far, and how to read more. */
export interface ThreadPages {
  threads: InboxThread[];
  triage: Triage;
  /** Where the next page starts. Missing on the last page. */
  cursor?: string | undefined;
  /** How many threads were requested. There can be fewer, because some were deleted in the meantime. */
  asked: number;
  /** The number that `nextStep` returned when reading started. */
  begunAt: number;
}

export const PAGE_THREADS = 50;
/** The server returns at most this many threads in a response. */
const MAX_PAGE_THREADS = 100;

let steps = 0;

/** Returns a higher number each time. Used instead of the clock, which may give two events the same time. */
export function nextStep(): number {
  steps += 1;
  return steps;
}

export function noPages(): ThreadPages {
  return { threads: [], triage: {}, asked: 0, begunAt: nextStep() };
}

/**
 * Returns how many threads to request next if `wanted` threads must be read again. Reading few large pages is faster
 * than many small ones.
 */
export function nextPageSize({ asked }: ThreadPages, wanted: number): number {
  return Math.min(MAX_PAGE_THREADS, Math.max(PAGE_THREADS, wanted - asked));
}

export function withPage(pages: ThreadPages, page: InboxPage, asked: number): ThreadPages {
  const known = new Set(pages.threads.map(({ threadId }) => threadId));
  return {
    ...pages,
    // Leave out threads that we already have. A mail that arrives between two requests can move a thread to the next
    // page.
    threads: [...pages.threads, ...page.threads.filter(({ threadId }) => !known.has(threadId))],
    triage: { ...pages.triage, ...page.triage },
    cursor: page.nextPageToken,
    asked: pages.asked + asked,
  };
}

/** The number that `nextStep` returned when each thread was hidden, by thread id. */
export type HiddenThreads = Readonly<Record<string, number | undefined>>;

/** Returns the threads without the hidden ones. A thread is shown again if the list was read after it was hidden. */
export function shownThreads({ threads, begunAt }: ThreadPages, hidden: HiddenThreads): InboxThread[] {
  return threads.filter(({ threadId }) => (hidden[threadId] ?? 0) < begunAt);
}

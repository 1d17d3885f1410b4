import type { InboxPage, InboxThread } from "../../../../common/mail/inbox.js";
import type { Triage } from "../inbox-view.js";

/** The threads that were read of a search, and how to read on. */
export interface ThreadPages {
  threads: InboxThread[];
  triage: Triage;
  /** Missing at the end. */
  cursor?: string | undefined;
  /** As many rows as were asked for. Threads that were deleted meanwhile are not among the answers. */
  asked: number;
  /** When the reading began, as `nextStep` counts. */
  begunAt: number;
}

export const PAGE_THREADS = 50;
/** The server gives no more at a time. */
const MAX_PAGE_THREADS = 100;

let steps = 0;

/** A clock that never stands still: what has happened before a reading began shows in it. */
export function nextStep(): number {
  steps += 1;
  return steps;
}

export function noPages(): ThreadPages {
  return { threads: [], triage: {}, asked: 0, begunAt: nextStep() };
}

/** How many threads to ask for next, when so many are to be read again. Few long pages are read sooner than many. */
export function nextPageSize({ asked }: ThreadPages, wanted: number): number {
  return Math.min(MAX_PAGE_THREADS, Math.max(PAGE_THREADS, wanted - asked));
}

export function withPage(pages: ThreadPages, page: InboxPage, asked: number): ThreadPages {
  const known = new Set(pages.threads.map(({ threadId }) => threadId));
  return {
    ...pages,
    // A mail that comes between two pages moves a thread from one to the next.
    threads: [...pages.threads, ...page.threads.filter(({ threadId }) => !known.has(threadId))],
    triage: { ...pages.triage, ...page.triage },
    cursor: page.nextPageToken,
    asked: pages.asked + asked,
  };
}

/** When threads were taken out of the list, by their ids. */
export type HiddenThreads = Readonly<Record<string, number | undefined>>;

/** A hidden thread shows again when a list has it that was read since. */
export function shownThreads({ threads, begunAt }: ThreadPages, hidden: HiddenThreads): InboxThread[] {
  return threads.filter(({ threadId }) => (hidden[threadId] ?? 0) < begunAt);
}

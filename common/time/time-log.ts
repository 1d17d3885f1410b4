import type { SessionRecord } from "../records/session.js";
import type { TimeDestination } from "./trackers.js";

const MAX_ENTRY_ID_CHARACTERS = 100;

/** The cause of a refusal: the card's time was logged before it was this entry's turn. */
export const TIME_LOGGED = "TIME_LOGGED";

/** The same for a time sheet of Focus on which other hours are left than the person saw. */
export const TIME_CHANGED = "TIME_CHANGED";

/**
 * Names the time that was worked from a moment on. The ticket service takes one entry for each name, so whoever logs the
 * same time once more changes nothing.
 */
export function timeLogEntryId(cardId: string, startedAt: string): string {
  return `plenara-${cardId}-${startedAt}`.slice(0, MAX_ENTRY_ID_CHARACTERS);
}

/** When the time began that a session's entry is made for: a card that is started again goes on with what was not logged. */
export function sessionTimeStart(session: Pick<SessionRecord, "startedAt" | "timeStartedAt">): string {
  return session.timeStartedAt ?? session.startedAt;
}

/** An entry as its tracker lists it, by which it is found when its answer got lost. */
export interface ListedEntry {
  tracker: TimeDestination;
  /** Where the tracker lists it. */
  path: string;
  description: string;
  minutes: number;
  /** In UTC to the second; missing for one that belongs to the whole day. */
  startedAt?: string | undefined;
  /** Equal entries that the tracker had before this one left, by their ids: none of them is it. */
  before?: string[] | undefined;
  /** Until then it may still come, as ISO time: the tracker was asked, and has not answered yet. */
  mayComeUntil?: string | undefined;
}

export interface Sending {
  signal?: AbortSignal | undefined;
  /** Right before an entry leaves that its tracker would take twice. */
  onSend?: ((entry: ListedEntry) => Promise<void>) | undefined;
}

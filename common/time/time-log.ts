import type { SessionRecord } from "../records/session.js";
import type { TimeDestination } from "./trackers.js";

const MAX_ENTRY_ID_CHARACTERS = 100;

/**
 * An error with this `type` in its cause means that the card's time was already logged before this request could do it.
 */
export const TIME_LOGGED = "TIME_LOGGED";

/**
 * An error with this `type` in its cause means that the unlogged time of a Focus session has changed since the user saw
 * it.
 */
export const TIME_CHANGED = "TIME_CHANGED";

/**
 * Identifies the time that was worked since a moment. The ticket service accepts each id only once, so logging the same
 * time again changes nothing.
 */
export function timeLogEntryId(cardId: string, startedAt: string): string {
  return `plenara-${cardId}-${startedAt}`.slice(0, MAX_ENTRY_ID_CHARACTERS);
}

/**
 * Returns the start of the time that the session will log. A restarted card continues the unlogged time of its earlier
 * session.
 */
export function sessionTimeStart(session: Pick<SessionRecord, "startedAt" | "timeStartedAt">): string {
  return session.timeStartedAt ?? session.startedAt;
}

/** A time entry as its tracker lists it. Used to find the entry if the response got lost. */
export interface ListedEntry {
  tracker: TimeDestination;
  /** The path of the entry in the tracker's API. */
  path: string;
  description: string;
  minutes: number;
  /** In UTC, to the second. Absent for an entry that belongs to a whole day. */
  startedAt?: string | undefined;
  /** The ids of identical entries that the tracker already had, so that none of them is mistaken for this one. */
  before?: string[] | undefined;
  /** The entry may still appear until this time (ISO 8601), because the tracker hasn't answered yet. */
  mayComeUntil?: string | undefined;
}

export interface Sending {
  signal?: AbortSignal | undefined;
  /** Called right before an entry is sent, if the tracker would accept the same one twice. */
  onSend?: ((entry: ListedEntry) => Promise<void>) | undefined;
}

import type { FocusSession } from "../../../../common/records/focus-session.js";
import { localDateString, roundUpToFiveMinutes } from "../../../../common/time/clock.js";
import {
  entriesStartDateTime,
  timeEntryDurationMs,
  type UnloggedTime,
  unloggedTime,
} from "../../../../common/time/entries.js";
import type { MeasuredTime } from "../../../shell/time/fit-time.js";

/** The time for one entry in Teamwork, with the values for the form's fields. */
export interface OfferedTime extends MeasuredTime {
  unlogged: UnloggedTime;
  /** Whether later months have time for further entries. */
  hasMore: boolean;
  /** Identifies the offered time. If this changes, a duration that the user has typed no longer counts. */
  offered: string;
}

/**
 * Returns the unlogged time of the earliest month that has any, because an entry has only one date, and clients are
 * billed by month.
 */
export function offeredTime({
  timeEntries,
  activeTimeEntryId,
}: Pick<FocusSession, "timeEntries" | "activeTimeEntryId">): OfferedTime {
  const all = unloggedTime(timeEntries, activeTimeEntryId);
  const open = timeEntries.filter(({ id }) => all.entryIds.includes(id));
  const [month] = open
    .filter((entry) => timeEntryDurationMs(entry) > 0)
    .map(monthOf)
    .toSorted();
  const unlogged = unloggedTime(
    open.filter((entry) => monthOf(entry) === month),
    activeTimeEntryId,
  );
  const { hours, minutes } = roundUpToFiveMinutes(unlogged.ms);
  const now = Date.now();
  const { date, time } = entriesStartDateTime(timeEntries, new Set(unlogged.entryIds), now, unlogged.ms);
  return {
    unlogged,
    hasMore: unlogged.ms < all.ms,
    offered: [...unlogged.entryIds, unlogged.ms].join(" "),
    minutes: hours * 60 + minutes,
    startedAt: Date.parse(`${date}T${time}`),
    now,
  };
}

function monthOf({ start }: { start: string }): string {
  return localDateString(new Date(start)).slice(0, 7);
}

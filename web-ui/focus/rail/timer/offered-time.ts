import type { FocusSession } from "../../../../common/records/focus-session.js";
import { roundUpToFiveMinutes } from "../../../../common/time/clock.js";
import { entriesStartDateTime, type UnloggedTime, unloggedTime } from "../../../../common/time/entries.js";
import type { MeasuredTime } from "../../../shell/time/fit-time.js";

/** All of a session's time that can be logged, and what it puts into the form's fields. */
export interface OfferedTime extends MeasuredTime {
  unlogged: UnloggedTime;
  /** Names the lines, as they are now. */
  offered: string;
}

export function offeredTime({
  timeEntries,
  activeTimeEntryId,
}: Pick<FocusSession, "timeEntries" | "activeTimeEntryId">): OfferedTime {
  const unlogged = unloggedTime(timeEntries, activeTimeEntryId);
  const { hours, minutes } = roundUpToFiveMinutes(unlogged.ms);
  const now = Date.now();
  const { date, time } = entriesStartDateTime(timeEntries, new Set(unlogged.entryIds), now, unlogged.ms);
  return {
    unlogged,
    offered: [...unlogged.entryIds, unlogged.ms].join(" "),
    minutes: hours * 60 + minutes,
    startedAt: Date.parse(`${date}T${time}`),
    now,
  };
}

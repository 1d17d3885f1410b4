/*
 * Checks the fields of a time entry and collects a message for each problem found. Start and end
 * are parsed first, because the span between them decides which limit applies to the minutes. The
 * minutes and the description add at most one message each, so a later problem in the same field
 * shows only after the earlier one is solved.
 */
import { MAX_TIME_DESCRIPTION } from "../../../common/field-limits.js";
import { formatMinutes } from "../../../common/time/clock.js";

const MINUTE_MS = 60_000;
/** The longest entry that Marrowby accepts. */
const MAX_MINUTES = 16 * 60;
const FUTURE_SLACK_MS = 5 * MINUTE_MS;

export interface TimeSpan {
  /** Local date and time, as in the form's fields. */
  start: string;
  end: string;
  minutes: number;
  description: string;
  now: number;
}

/** Returns what prevents an entry from being logged, in the order of the form. */
export function validateTimeSpan({ start, end, minutes, description, now }: TimeSpan): string[] {
  const [from, to] = [Date.parse(start), Date.parse(end)];
  const [hasStart, hasEnd] = [!Number.isNaN(from), !Number.isNaN(to)];
  // Null if a time is missing or the order is wrong, so that the checks that need a span don't
  // report the same mistake again. Parts of a minute are cut off.
  const spanMinutes = hasStart && hasEnd && from < to ? Math.floor((to - from) / MINUTE_MS) : null;
  return [
    !hasStart && "Started is missing. Pick the time the work began.",
    !hasEnd && "Ended is missing. Pick the time the work finished.",
    hasStart && hasEnd && from >= to && "Started must be before Ended.",
    spanMinutes !== null &&
      spanMinutes > MAX_MINUTES &&
      "The span is over 16 hours. Marrowby takes at most 16 hours per entry; move Started later.",
    hasEnd && to > now + FUTURE_SLACK_MS && "Ended is more than 5 minutes in the future. Move Ended earlier.",
    minutesProblem(minutes, spanMinutes),
    descriptionProblem(description.trim()),
  ].filter((problem) => typeof problem === "string");
}

function minutesProblem(minutes: number, spanMinutes: number | null): string | null {
  if (minutes < 1) return "The time must be at least 1 minute.";
  // From a span of 16 hours on, the fixed limit decides instead, so 961 minutes within 24 hours
  // get only that message.
  if (spanMinutes !== null && spanMinutes < MAX_MINUTES && minutes > spanMinutes) {
    return `The time cannot be more than the span (${formatMinutes(spanMinutes)}).`;
  }
  return minutes > MAX_MINUTES ? "The time cannot be more than 16 hours." : null;
}

function descriptionProblem(description: string): string | null {
  if (!description) return "Add a description.";
  if (description.length > MAX_TIME_DESCRIPTION)
    return `The description is over ${MAX_TIME_DESCRIPTION} characters.`;
  const [first = "", ...further] = description.split(/\r\n|\r|\n/);
  if (first.length > 120) return "The first line is over 120 characters.";
  // The first line isn't counted here, so five further lines make six.
  if (further.length > 5) return "The description is over 6 lines.";
  return further.some((line) => !line.startsWith("- ")) ? 'Start each line after the first with "- ".' : null;
}

/*
 * Words a time relative to the local calendar day of `now`.
 */
import { dayText } from "../../shell/dates.js";

/** Returns "Today 14:05", "Yesterday 9:30" or, for older times, only the date. */
export function formatDayTime(iso: string, now: Date = new Date()): string {
  const then = new Date(iso);
  const time = then.toLocaleTimeString(undefined, { hour: "numeric", minute: "2-digit" });
  // Day 0 rolls back to the previous month's last day. Stepping by calendar day, not by 24 hours,
  // stays right when the clocks change.
  const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1);
  if (then.toDateString() === now.toDateString()) return `Today ${time}`;
  if (then.toDateString() === yesterday.toDateString()) return `Yesterday ${time}`;
  return dayText(then);
}

type Moment = string | number | Date | null | undefined;

/** A day without a time. It must be shown as the same day in every time zone. */
const PLAIN_DAY = /^\d{4}-\d{2}-\d{2}$/;
const DAY = { year: "numeric", month: "short", day: "numeric" } as const;

/** Returns a day such as "Dec 31, 2026", in the format of the user's country. Empty if the value isn't a time. */
export function dayText(moment: Moment): string {
  const isPlain = typeof moment === "string" && PLAIN_DAY.test(moment);
  return format(moment, isPlain ? { ...DAY, timeZone: "UTC" } : DAY);
}

/** Returns a day and time such as "Dec 31, 2026, 2:05 PM". */
export function dayTimeText(moment: Moment): string {
  return format(moment, { ...DAY, hour: "numeric", minute: "2-digit" });
}

function format(moment: Moment, form: Intl.DateTimeFormatOptions): string {
  const date = new Date(moment ?? "");
  return Number.isNaN(date.getTime()) ? "" : date.toLocaleString(undefined, form);
}

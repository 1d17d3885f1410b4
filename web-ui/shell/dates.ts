type Moment = string | number | Date | null | undefined;

/** A day without a time is the same one everywhere. */
const PLAIN_DAY = /^\d{4}-\d{2}-\d{2}$/;
const DAY = { year: "numeric", month: "short", day: "numeric" } as const;

/** "Dec 31, 2026", as the user's country writes it; nothing for what is no time. */
export function dayText(moment: Moment): string {
  const isPlain = typeof moment === "string" && PLAIN_DAY.test(moment);
  return format(moment, isPlain ? { ...DAY, timeZone: "UTC" } : DAY);
}

/** "Dec 31, 2026, 2:05 PM". */
export function dayTimeText(moment: Moment): string {
  return format(moment, { ...DAY, hour: "numeric", minute: "2-digit" });
}

function format(moment: Moment, form: Intl.DateTimeFormatOptions): string {
  const date = new Date(moment ?? "");
  return Number.isNaN(date.getTime()) ? "" : date.toLocaleString(undefined, form);
}

const DAY = /^(\d{4})-(\d{2})-(\d{2})$/;

/** Whether a text is a real date in a plausible year. */
export function isScopeDate(text: string): boolean {
  const [, year, month, day] = (DAY.exec(text) ?? []).map(Number);
  if (year === undefined || month === undefined || day === undefined || year < 2000 || year > 2100)
    return false;
  const date = new Date(Date.UTC(year, month - 1, day));
  return date.getUTCMonth() === month - 1 && date.getUTCDate() === day;
}

/** What to save when the user leaves a date field: a date, null to remove it, or "skip" to save nothing. */
export function scopeDateInputValue(
  saved: string | null,
  text: string,
  isUnreadable: boolean,
): string | null | "skip" {
  if (isUnreadable) return "skip";
  if (text === "") return saved === null ? "skip" : null;
  return isScopeDate(text) && text !== saved ? text : "skip";
}

/** The day of a date or a timestamp. */
export const scopeDay = (text: string) => text.slice(0, 10);

const dayFormat = new Intl.DateTimeFormat("en-US", { month: "short", day: "numeric", timeZone: "UTC" });
const dateFormat = new Intl.DateTimeFormat("en-US", {
  month: "short",
  day: "numeric",
  year: "numeric",
  timeZone: "UTC",
});

const format = (text: string, as: Intl.DateTimeFormat) =>
  isScopeDate(scopeDay(text)) ? as.format(new Date(scopeDay(text))) : text;

/** "Mar 4, 2026". */
export const formatScopeDate = (text: string) => format(text, dateFormat);

/** "Mar 4 – Jun 30". */
export const formatShortScopeRange = (start: string, end: string) =>
  `${format(start, dayFormat)} – ${format(end, dayFormat)}`;

/** "Mar 4 – Jun 30, 2026". Shows both years if they differ. */
export function formatScopeRange(start: string, end: string): string {
  const isOneYear = start.slice(0, 4) === end.slice(0, 4);
  return `${isOneYear ? format(start, dayFormat) : formatScopeDate(start)} – ${formatScopeDate(end)}`;
}

import { counted } from "../../kit/counted.js";

const DAY_MS = 86_400_000;
const DAYS_PER_MONTH = 30.44;

/** From this many days on, an age is shown in months. From `MIN_YEARS_MONTHS` on, it is shown in years. */
const MIN_MONTHS_DAYS = 60;
const MIN_YEARS_MONTHS = 24;

const MONTHS = ["Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"];

export function repositoryAge(firstCommitAt: string | null, now: number): string {
  const days = Math.floor((now - Date.parse(firstCommitAt ?? "")) / DAY_MS);
  if (Number.isNaN(days)) return "None";
  if (days < 1) return "Less than a day";
  if (days < MIN_MONTHS_DAYS) return counted(days, "day");
  const months = Math.floor(days / DAYS_PER_MONTH);
  if (months < MIN_YEARS_MONTHS) return counted(months, "month");
  const years = counted(Math.floor(months / 12), "year");
  return months % 12 > 0 ? `${years} ${counted(months % 12, "month")}` : years;
}

/** Turns a share between 0 and 1 into a text such as "45%". */
export function shareText(share: number | null): string {
  return share === null ? "None" : `${Math.round(share * 100)}%`;
}

/** Turns "2026-03" into "Mar 2026". Returns other texts unchanged. */
export function monthLabel(month: string): string {
  const [, year, number] = /^(\d{4})-(\d{2})$/.exec(month) ?? [];
  const name = MONTHS[Number(number) - 1];
  return name ? `${name} ${year}` : month;
}

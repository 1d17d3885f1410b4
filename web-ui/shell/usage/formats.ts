const HOUR_MS = 3_600_000;
const STEPS = [
  [1e9, "B"],
  [1e6, "M"],
  [1e3, "K"],
] as const;

/** Returns a text such as "999", "1.5K" or "2.0M". */
export function formatCompactNumber(value: number): string {
  if (!Number.isFinite(value)) return "0";
  return shortened(value, STEPS) ?? Math.round(value).toLocaleString();
}

/** Returns a text such as "$0.50" or "-$1.2K". */
export function formatUsd(value: number): string {
  if (!Number.isFinite(value)) return "$0";
  const amount = Math.abs(value);
  return `${value < 0 ? "-" : ""}$${shortened(amount, STEPS.slice(1)) ?? amount.toFixed(2)}`;
}

/** Returns a text such as "Mar 4". A text that isn't a day stays as it is. */
export function formatDayLabel(day: string): string {
  const date = new Date(/^\d{4}-\d{2}-\d{2}$/.test(day) ? `${day}T00:00:00Z` : Number.NaN);
  if (Number.isNaN(date.getTime())) return day;
  return date.toLocaleDateString(undefined, { month: "short", day: "numeric", timeZone: "UTC" });
}

/** Returns a text such as "1.5h" or "2h". */
export function formatHours(ms: number | null | undefined): string {
  if (ms === null || ms === undefined) return "—";
  return `${(ms / HOUR_MS).toFixed(1).replace(/\.0$/, "")}h`;
}

function shortened(value: number, steps: readonly (readonly [number, string])[]): string | null {
  const step = steps.find(([size]) => Math.abs(value) >= size);
  return step ? `${(value / step[0]).toFixed(1)}${step[1]}` : null;
}

const HOUR_MS = 3_600_000;

interface Step {
  /** A unit starts slightly below its size, otherwise 999,960 would be rounded to "1000.0K". */
  from: number;
  size: number;
  unit: string;
}

const STEPS: readonly Step[] = [
  { from: 999_950_000, size: 1e9, unit: "B" },
  { from: 999_950, size: 1e6, unit: "M" },
  { from: 1e3, size: 1e3, unit: "K" },
];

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

function shortened(value: number, steps: readonly Step[]): string | null {
  const step = steps.find(({ from }) => Math.abs(value) >= from);
  return step ? `${(value / step.size).toFixed(1)}${step.unit}` : null;
}

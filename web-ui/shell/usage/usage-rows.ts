/*
 * Prepares people's usage for a table and a chart: it sorts the rows, calculates tokens per hour,
 * and supplies points and ticks for logarithmic scales. A duration of null or zero counts as not
 * measured throughout, so such a row has no rate, sorts last by hours or rate, and gets no point.
 */
import { planLabel } from "./plans.js";

const HOUR_MS = 3_600_000;

/** One person's usage. */
export interface UsageRow {
  name: string;
  plan: string | null;
  durationMs: number | null;
  tokens: number;
  cacheTokens: number;
}

export type UsageSortKey = "name" | "plan" | "hours" | "tokens" | "rate" | "cacheTokens";
export type SortDirection = "asc" | "desc";

export function tokensPerHour(tokens: number, durationMs: number | null): number | null {
  // 8 tokens in 7,200,000 ms are 4 per hour.
  return durationMs && durationMs > 0 ? tokens / (durationMs / HOUR_MS) : null;
}

export const defaultUsageSortDir = (key: UsageSortKey): SortDirection =>
  key === "name" || key === "plan" ? "asc" : "desc";

/** Rows without a value always come last. */
export function sortUsageRows<Row extends UsageRow>(
  rows: readonly Row[],
  key: UsageSortKey,
  direction: SortDirection,
): Row[] {
  const sign = direction === "asc" ? 1 : -1;
  const byName = (a: Row, b: Row) => a.name.localeCompare(b.name);
  // Sorts a copy, because `sort` changes its array and the caller's rows are read-only.
  return [...rows].sort((a, b) => {
    if (key === "name") return sign * byName(a, b);
    // Compares the labels that people see, not the ids. Equal labels fall through to the name.
    if (key === "plan") return sign * planLabel(a.plan).localeCompare(planLabel(b.plan)) || byName(a, b);
    const [one, other] = [sortValue(a, key), sortValue(b, key)];
    // This result isn't multiplied by `sign`, so that empty values stay last when the direction
    // changes. If both are empty, the difference is 0 and the name decides.
    if (one === null || other === null) return Number(one === null) - Number(other === null) || byName(a, b);
    return sign * (one - other) || byName(a, b);
  });
}

function sortValue(row: UsageRow, key: Exclude<UsageSortKey, "name" | "plan">): number | null {
  if (key === "hours") return row.durationMs && row.durationMs > 0 ? row.durationMs : null;
  return key === "rate" ? tokensPerHour(row.tokens, row.durationMs) : row[key];
}

export interface HoursTokensPoint {
  name: string;
  hours: number;
  tokens: number;
}

export function hoursTokensPoints(rows: readonly UsageRow[]): HoursTokensPoint[] {
  return rows.flatMap(({ name, durationMs, tokens }) =>
    durationMs && durationMs > 0 && tokens > 0 ? [{ name, hours: durationMs / HOUR_MS, tokens }] : [],
  );
}

/** Returns the powers of ten around all values, at least two. */
export function logScaleTicks(values: readonly number[]): number[] {
  if (values.length === 0) return [];
  // Round the logarithms, because that of a power of ten is often slightly off.
  const logs = values.map((value) => Number(Math.log10(value).toFixed(9)));
  const low = Math.floor(Math.min(...logs));
  // The values 0.2 and 30 give the powers -1 to 2. For 1000 alone both ends would be 3, so the
  // upper one becomes 4.
  const high = Math.max(Math.ceil(Math.max(...logs)), low + 1);
  return Array.from({ length: high - low + 1 }, (_, index) => {
    const power = low + index;
    return power < 0 ? 1 / 10 ** -power : 10 ** power;
  });
}

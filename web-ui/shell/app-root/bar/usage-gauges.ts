import type { RpcOutputs } from "../../../kit/rpc.js";
import type { Tone } from "../../../kit/tone.js";

export type UsageSnapshot = NonNullable<RpcOutputs["account"]["usage"]>;
type UsageRow = UsageSnapshot["rows"][number];

/** One usage limit of the agent's account. */
export interface UsageGauge {
  key: string;
  short: string;
  /** Tooltip and accessible name. */
  title: string;
  /** In percent. */
  utilization: number;
  /** Null if the figure is too old to be rated. */
  tone: Tone | null;
  /** Whether this limit currently applies. */
  active: boolean;
}

export const STALE_AFTER_MS = 15 * 60_000;

export function usageGauges({ rows, fetchedAt }: UsageSnapshot, now: number): UsageGauge[] {
  const age = now - Date.parse(fetchedAt);
  const isStale = Number.isNaN(age) || age > STALE_AFTER_MS;
  return rows.map((row) => ({
    key: row.key,
    short: row.short,
    title: usageGaugeTitle(row.label, row, isStale ? fetchedAt : null),
    utilization: row.utilization,
    tone: isStale ? null : usageTone(row.utilization, row.severity),
    active: row.active,
  }));
}

/** `since` is when the figure was read. Null if that was recently, in which case the title doesn't mention it. */
export function usageGaugeTitle(
  label: string,
  { utilization, resetsAt }: Pick<UsageRow, "utilization" | "resetsAt">,
  since: string | null,
): string {
  const reset = resetsAt ? `resets ${timeText(resetsAt)}` : "window not started";
  const title = `${label}: ${Math.round(utilization)}% used, ${reset}`;
  if (since === null) return title;
  return `${title}. Last read ${timeText(since)}, the usage endpoint has not answered since`;
}

/** Returns the colour for a figure. Uses the service's rating if there is one, otherwise the percentage. */
export function usageTone(
  utilization: number,
  severity: UsageRow["severity"],
): "blocked" | "warn" | "running" {
  if (severity === "critical") return "blocked";
  if (severity === "warning") return "warn";
  if (severity === "normal") return "running";
  if (utilization > 90) return "blocked";
  return utilization >= 70 ? "warn" : "running";
}

function timeText(iso: string): string {
  return new Date(iso).toLocaleString(undefined, { weekday: "short", hour: "2-digit", minute: "2-digit" });
}

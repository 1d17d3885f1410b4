import { z } from "zod";
import { isObject } from "../../../../common/json.js";

const severitySchema = z.enum(["normal", "warning", "critical"]).nullable();

const usageRowSchema = z.object({
  /** Identifies the limit in a snapshot. */
  key: z.string(),
  /** The service's own name for the limit: "session" is the five-hour limit, "weekly_all" the weekly one. */
  kind: z.string(),
  short: z.string(),
  label: z.string(),
  /** How much of the limit is used, in percent. */
  utilization: z.number(),
  resetsAt: z.string().nullable(),
  severity: severitySchema,
  /** Whether this limit applies now. */
  active: z.boolean(),
});
export type UsageRow = z.infer<typeof usageRowSchema>;

const usageSnapshotSchema = z.object({ rows: z.array(usageRowSchema).min(1), fetchedAt: z.string() });
export type UsageSnapshot = z.infer<typeof usageSnapshotSchema>;

/** Returns one row for each limit in an answer from the usage service. Empty if we don't understand the answer. */
export function usageRows(body: unknown): UsageRow[] {
  if (!isObject(body)) return [];
  const listed: unknown[] = Array.isArray(body.limits) ? body.limits : [];
  const rows = new Map<string, UsageRow>();
  for (const row of listed.flatMap(rowOfLimit)) if (!rows.has(row.key)) rows.set(row.key, row);

  // Some accounts get no list of limits, but a field with a fixed name for each limit.
  const isMain = ({ kind }: UsageRow) => kind === "session" || kind === "weekly_all";
  const main = [...rows.values()].some(isMain)
    ? []
    : [...plainRow("session", body.five_hour), ...plainRow("weekly_all", body.seven_day)];
  const scoped = rows.has(FABLE_KEY)
    ? []
    : plainRow("weekly_scoped", body.seven_day_overage_included, "Fable");
  return [...main, ...rows.values(), ...scoped];
}

const FABLE_KEY = "weekly_scoped:fable";

function rowOfLimit(limit: unknown): UsageRow[] {
  if (!isObject(limit) || typeof limit.kind !== "string" || !limit.kind) return [];
  const group = typeof limit.group === "string" ? limit.group : "";
  const scope = isObject(limit.scope) ? nameOf(limit.scope.model) || nameOf(limit.scope.surface) : "";
  return [
    {
      ...identityOf(limit.kind, group, scope),
      utilization: percentOf(limit.percent),
      resetsAt: timeOf(limit.resets_at),
      severity: severitySchema.safeParse(limit.severity).data ?? null,
      active: limit.is_active === true,
    },
  ];
}

function nameOf(scope: unknown): string {
  return isObject(scope) && typeof scope.display_name === "string" ? scope.display_name.trim() : "";
}

function identityOf(
  kind: string,
  group: string,
  scope: string,
): Pick<UsageRow, "key" | "kind" | "short" | "label"> {
  return { key: scope ? `${kind}:${scope.toLowerCase()}` : kind, kind, ...gaugeLabels(kind, group, scope) };
}

export function gaugeLabels(kind: string, group: string, scope: string): Pick<UsageRow, "short" | "label"> {
  if (kind === "session") return { short: "5h", label: "5-hour" };
  if (kind === "weekly_all") return { short: "Week", label: "Weekly" };
  if (!scope) return { short: group || kind, label: group || kind };
  const isWeekly = group === "weekly" || kind.startsWith("weekly");
  return { short: scope, label: isWeekly ? `${scope} weekly` : scope };
}

function plainRow(kind: string, limit: unknown, scope = ""): UsageRow[] {
  if (!isObject(limit)) return [];
  return [
    {
      ...identityOf(kind, "", scope),
      utilization: percentOf(limit.utilization),
      resetsAt: timeOf(limit.resets_at),
      severity: null,
      active: false,
    },
  ];
}

function percentOf(value: unknown): number {
  return typeof value === "number" && Number.isFinite(value) ? Math.min(100, Math.max(0, value)) : 0;
}

/** Reads a reset time, which the service sends as a text or in seconds since 1970. Null if there is none. */
function timeOf(value: unknown): string | null {
  if (typeof value === "string") return value || null;
  const date = new Date(typeof value === "number" && value > 0 ? value * 1000 : Number.NaN);
  return Number.isNaN(date.getTime()) ? null : date.toISOString();
}

/** Reads a stored snapshot. Earlier versions stored three limits by name. Null if it can't be read. */
export function storedSnapshot(value: unknown): UsageSnapshot | null {
  const snapshot = usageSnapshotSchema.safeParse(value);
  if (snapshot.success) return snapshot.data;
  if (!isObject(value) || typeof value.fetchedAt !== "string") return null;
  const rows = [
    ...earlierRow("session", value.fiveHour),
    ...earlierRow("weekly_all", value.sevenDay),
    ...earlierRow("weekly_scoped", value.fable, "Fable"),
  ];
  return rows.length > 0 ? { rows, fetchedAt: value.fetchedAt } : null;
}

function earlierRow(kind: string, limit: unknown, scope?: string): UsageRow[] {
  if (!isObject(limit) || typeof limit.utilization !== "number") return [];
  return plainRow(kind, { utilization: limit.utilization, resets_at: limit.resetsAt }, scope);
}

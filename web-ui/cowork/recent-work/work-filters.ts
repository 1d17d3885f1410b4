/*
 * Defines the filters once, and derives matching, counting and the reading of a stored choice from
 * that table.
 */
import type { CoworkStatus } from "../../shell/cowork/cowork-status.js";

export type WorkFilter = "needs-you" | "active" | "all";

/**
 * Also part of "active", so the filters overlap and their counts don't add up to the total.
 */
const WAITING: readonly CoworkStatus[] = ["needs-you", "stalled", "failed"];

/** The filters for Recent work, in the order of their buttons. */
export const workFilters: readonly {
  key: WorkFilter;
  label: string;
  admits: (status: CoworkStatus) => boolean;
}[] = [
  { key: "needs-you", label: "Needs you", admits: (status) => WAITING.includes(status) },
  { key: "active", label: "Active", admits: (status) => status !== "done" },
  { key: "all", label: "All", admits: () => true },
];

/**
 * Null and unknown texts both give "active".
 */
export function workFilterFrom(stored: string | null): WorkFilter {
  return workFilters.find(({ key }) => key === stored)?.key ?? "active";
}

export function matchesWorkFilter(status: CoworkStatus, filter: WorkFilter): boolean {
  return workFilters.some(({ key, admits }) => key === filter && admits(status));
}

/**
 * For "needs-you", "stalled" and "done" the result is 2, 2 and 3.
 */
export function countByWorkFilter(statuses: readonly CoworkStatus[]): Record<WorkFilter, number> {
  const count = (filter: WorkFilter) => statuses.filter((status) => matchesWorkFilter(status, filter)).length;
  return { "needs-you": count("needs-you"), active: count("active"), all: count("all") };
}

import type { ScopeDocument, ScopeMilestone } from "../records/scope.js";

const DAYS_A_WEEK = 7;

/** Calculates the dates of each phase that is given in weeks, unless a person has set them. */
export function applyProjectStart(doc: ScopeDocument, projectStart: string | null): ScopeDocument {
  return { ...doc, projectStart, milestones: doc.milestones.map((phase) => withDates(phase, projectStart)) };
}

function withDates(milestone: ScopeMilestone, projectStart: string | null): ScopeMilestone {
  const { startWeek, endWeek, manualDates } = milestone;
  if (manualDates || (startWeek === null && endWeek === null)) return milestone;
  return {
    ...milestone,
    start: startWeek === null ? null : addDays(projectStart, (startWeek - 1) * DAYS_A_WEEK),
    due: endWeek === null ? null : addDays(projectStart, endWeek * DAYS_A_WEEK - 1),
  };
}

/** Null without a date, or if the year would have more than four digits. */
function addDays(date: string | null, days: number): string | null {
  const [year, month, day] = (date ?? "").split("-").map(Number);
  if (year === undefined || month === undefined || day === undefined) return null;
  const moved = new Date(Date.UTC(year, month - 1, day + days));
  return moved.getUTCFullYear() <= 9999 ? moved.toISOString().slice(0, 10) : null;
}

export function withProjectDates(
  doc: ScopeDocument,
  start: string | null,
  end: string | null,
): ScopeDocument {
  return { ...applyProjectStart(doc, start), projectEnd: end };
}

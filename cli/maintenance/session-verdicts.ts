/*
 * Judges from gathered facts whether a session record is still needed, and sums up the judgements
 * of many. It does no I/O, so the caller must collect the facts first. The verdict decides what
 * counts as closable, and the summary uses that same filter, so its number matches the records
 * that the filter returns.
 */
import { counted } from "../../common/counted.js";
import { BACKLOG_COLUMN, isClosed } from "../../common/records/columns.js";
import type { SessionState } from "../../common/records/session.js";

export type SessionVerdict = "active" | "orphaned" | "finished" | "parked" | "unknown";

export interface SessionFacts {
  taskId: string;
  projectSlug: string;
  cardTitle?: string;
  state: SessionState;
  /** Missing if the card is gone. */
  columnId?: string;
  /** Whether the board could be read at all. */
  boardLoaded: boolean;
  terminalAlive: boolean;
  workspaceExists: boolean;
  updatedAt: string;
}

export interface AuditedSession extends SessionFacts {
  verdict: SessionVerdict;
  reason: string;
}

export function classifySessionRecord(facts: SessionFacts): AuditedSession {
  const [verdict, reason] = judge(facts);
  return { ...facts, verdict, reason };
}

/**
 * The first match wins, so the order is part of the rules. Signs that the session is in use or
 * already closed come first, then what makes it impossible to resume, and the card's column last.
 */
function judge({
  terminalAlive,
  state,
  workspaceExists,
  boardLoaded,
  columnId,
}: SessionFacts): [SessionVerdict, string] {
  if (terminalAlive) return ["active", "terminal is running"];
  if (state === "completed") return ["active", "already closed"];
  if (!workspaceExists) return ["orphaned", "its workspace no longer exists, so it cannot be resumed"];
  // Must precede the check for a missing column. A board that wasn't read gives no column either,
  // and its records would otherwise pass for orphaned and become closable.
  if (!boardLoaded) return ["unknown", "its board could not be read, so this cannot be judged"];
  if (columnId === undefined) return ["orphaned", "its card no longer exists"];
  if (isClosed(columnId)) {
    return ["finished", `card is in ${columnId} but the session was never closed`];
  }
  if (columnId === BACKLOG_COLUMN) {
    return ["parked", "card is back in the backlog; someone may return to it"];
  }
  return ["active", `card is in ${columnId}`];
}

/**
 * Generic, so that callers get back their own record type and not just the verdict. Parked and
 * unknown records stay out, because someone may return to the former and the latter couldn't be
 * judged.
 */
export function closableRecords<Record extends Pick<AuditedSession, "verdict">>(
  records: readonly Record[],
): Record[] {
  return records.filter(({ verdict }) => verdict === "finished" || verdict === "orphaned");
}

export function summarizeSessionAudit(records: readonly Pick<AuditedSession, "verdict">[]): string {
  if (records.length === 0) return "No session records.";
  // A Set keeps the order of insertion, so the verdicts are listed as they first occur: active,
  // finished, active gives "2 active, 1 finished".
  const verdicts = [...new Set(records.map(({ verdict }) => verdict))];
  const counts = verdicts.map(
    (verdict) => `${records.filter((record) => record.verdict === verdict).length} ${verdict}`,
  );
  const closable = closableRecords(records).length;
  const rest = closable > 0 ? `${closable} can be closed without losing anything` : "nothing to clean up";
  return `${countRecords(records.length)}: ${counts.join(", ")} — ${rest}`;
}

export function countRecords(count: number): string {
  return counted(count, "session record");
}

import { parseJson } from "../../../common/json.js";
import { bugRowKey } from "../memory/bug-rows.js";

interface BugLog {
  bugs: unknown[];
}

export interface ForeignRows {
  /** The rows that the base's bug log already has, as JSON. */
  baseRows: ReadonlySet<string>;
  /** Keys of the rows that the brain sync added to this workspace, and of those it removed. */
  syncWritten: ReadonlySet<string>;
  syncRemoved: ReadonlySet<string>;
}

/**
 * Returns HEAD's bug log with only those changes that the session itself made. The brain sync adds rows of other
 * sessions to the same file, and committing them here would attribute them to this card. Null if the rows can't be told
 * apart safely; leave the file as it is then.
 */
export function keepSessionBugRows(head: string, worktree: string, foreign: ForeignRows): string | null {
  const headLog = parseBugLog(head);
  const worktreeLog = parseBugLog(worktree);
  const write = headLog && writerLike(head, headLog);
  if (!worktreeLog || !write) return null;

  const current = new Map<string, unknown>();
  for (const row of worktreeLog.bugs) {
    const key = bugRowKey(row);
    if (key !== null && !current.has(key)) current.set(key, row);
  }
  const isOwn = (row: unknown, key: string, headRow?: string) => {
    const text = JSON.stringify(row);
    if (text === headRow || foreign.baseRows.has(text)) return false;
    return headRow !== undefined || !foreign.syncWritten.has(key);
  };

  const headKeys = new Set<string>();
  const rows: unknown[] = [];
  for (const headRow of headLog.bugs) {
    const key = bugRowKey(headRow);
    // Two rows with the same key can't be told apart in the worktree, so one of them would be lost.
    if (key === null || headKeys.has(key)) return null;
    headKeys.add(key);
    const row = current.get(key);
    if (row === undefined && !foreign.syncRemoved.has(key)) return null;
    rows.push(row !== undefined && isOwn(row, key, JSON.stringify(headRow)) ? row : headRow);
  }
  for (const [key, row] of current) if (!headKeys.has(key) && isOwn(row, key)) rows.push(row);
  return write({ ...headLog, bugs: rows });
}

export function parseBugLog(text: string): BugLog | null {
  const log = parseJson(text);
  return isBugLog(log) ? log : null;
}

function isBugLog(value: unknown): value is BugLog {
  return typeof value === "object" && value !== null && "bugs" in value && Array.isArray(value.bugs);
}

type Writer = (log: BugLog) => string;

const writePlain: Writer = (log) => `${JSON.stringify(log, null, 2)}\n`;
const writeAscii: Writer = (log) =>
  writePlain(log).replace(
    /[\u007f-\uffff]/g,
    (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, "0")}`,
  );

/**
 * Returns a function that writes a bug log with the same formatting as `text`, so that only changed rows differ.
 * Undefined if the formatting is unknown.
 */
function writerLike(text: string, log: BugLog): Writer | undefined {
  return [writePlain, writeAscii].find((write) => write(log) === text);
}

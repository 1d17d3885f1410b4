import { parseJson } from "../../../common/json.js";
import { bugRowKey } from "../memory/bug-rows.js";

interface BugLog {
  bugs: unknown[];
}

export interface ForeignRows {
  /** JSON texts of the rows that the base holds. */
  baseRows: ReadonlySet<string>;
  /** Keys of rows that the brain sync wrote into this workspace, and of those it took out. */
  syncWritten: ReadonlySet<string>;
  syncRemoved: ReadonlySet<string>;
}

/**
 * A bug log with only the rows that the session itself wrote on top of HEAD's. The brain sync writes rows of
 * other sessions into the same file; committed here, they would land under this card. Null when that can't be
 * decided safely: then the file is best left as it is.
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
    // Two rows of one key could not be told apart in the worktree, and one of them would be lost.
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

/** The form in which the file was written, so that a new text differs in its rows alone. */
function writerLike(text: string, log: BugLog): Writer | undefined {
  return [writePlain, writeAscii].find((write) => write(log) === text);
}

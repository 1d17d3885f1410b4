import { join } from "node:path";
import { isObject } from "../../../../common/json.js";
import { replaceFile } from "../../../lib/atomic-write.js";
import { ensureDir, readJsonFile } from "../../../store/json-file.js";
import type { DependencyLevel, DependencyRow } from "./rows.js";

export const RECORD_FILE = "dependencies.json";
export const RECORD_VERSION = 1;

interface RecordedCheck {
  level: DependencyLevel;
  /** The time of the last check in which the tool worked. Null if it never has. */
  lastSeenOk: string | null;
  version?: string;
}

/** The result of the last check. The next check is compared with it. */
export interface DependencyRecord {
  version: typeof RECORD_VERSION;
  updatedAt: string;
  checks: Record<string, RecordedCheck>;
}

export interface DependencyDiff {
  newlyMissing: (Pick<DependencyRow, "id" | "label" | "consequence" | "remedy"> & {
    lastSeenOk: string | null;
  })[];
  restored: DependencyRow[];
  neverRecorded: DependencyRow[];
}

/** Null if the record is missing, damaged or from another version. The check then starts over. */
export async function readRecord(stateDir: string): Promise<DependencyRecord | null> {
  const record = await readJsonFile<DependencyRecord>(join(stateDir, RECORD_FILE));
  return isObject(record) && record.version === RECORD_VERSION && isObject(record.checks) ? record : null;
}

export async function writeRecord(stateDir: string, record: DependencyRecord): Promise<void> {
  try {
    await ensureDir(stateDir);
    await replaceFile(join(stateDir, RECORD_FILE), `${JSON.stringify(record, null, 2)}\n`);
  } catch {
    // Ignore this, because the check itself reports a folder that can't be written.
  }
}

export function recordFromResults(
  previous: DependencyRecord | null,
  rows: readonly DependencyRow[],
  time: string,
): DependencyRecord {
  const checks = rows.map(({ id, level, version }): [string, RecordedCheck] => {
    const lastSeenOk = level === "ok" ? time : (recorded(previous, id)?.lastSeenOk ?? null);
    return [id, { level, lastSeenOk, ...(version && { version }) }];
  });
  return { version: RECORD_VERSION, updatedAt: time, checks: Object.fromEntries(checks) };
}

export function diffAgainstRecord(
  previous: DependencyRecord | null,
  rows: readonly DependencyRow[],
): DependencyDiff {
  const diff: DependencyDiff = { newlyMissing: [], restored: [], neverRecorded: [] };
  for (const row of rows) {
    const before = recorded(previous, row.id);
    const isOk = row.level === "ok";
    if (!before) diff.neverRecorded.push(row);
    else if (before.level === "ok" && !isOk) {
      const { id, label, consequence, remedy } = row;
      diff.newlyMissing.push({ id, label, consequence, remedy, lastSeenOk: before.lastSeenOk });
    } else if (before.level !== "ok" && isOk) diff.restored.push(row);
  }
  return diff;
}

function recorded(record: DependencyRecord | null, id: string): RecordedCheck | undefined {
  return record && Object.hasOwn(record.checks, id) ? record.checks[id] : undefined;
}

/** Returns what to log after a check. The first check only logs that there is a record now. */
export function dependencyLogLines(
  rows: readonly DependencyRow[],
  { newlyMissing, restored }: DependencyDiff,
  isFirstRun: boolean,
): string[] {
  if (isFirstRun) {
    return [`recorded ${rows.length} dependency checks; changes will be reported from the next start.`];
  }
  const fix = ({ remedy }: Pick<DependencyRow, "remedy">) => (remedy ? [`  Fix: ${remedy}`] : []);
  const missing = new Set(newlyMissing.map(({ id }) => id));
  const failing = rows.filter(
    ({ id, level, isForTeams }) => level !== "ok" && !isForTeams && !missing.has(id),
  );
  return [
    ...newlyMissing.flatMap((row) => {
      const since = row.lastSeenOk ? ` It was working on ${row.lastSeenOk.slice(0, 10)}.` : "";
      return [`${row.label} has gone missing.${since} ${row.consequence ?? ""}`.trimEnd(), ...fix(row)];
    }),
    ...restored.map(({ label }) => `${label} is available again.`),
    ...failing.flatMap((row) => [
      `${row.label} (${row.level}): ${row.consequence ?? "not available"}`,
      ...fix(row),
    ]),
  ];
}

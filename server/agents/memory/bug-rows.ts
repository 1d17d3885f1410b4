import { isObject, type JsonObject, textOf } from "../../../common/json.js";

/** A row of a bug log. Agents write these by hand, so any field may be missing or wrong. */
export type BugLogRow = JsonObject;

const KEY_LENGTH = 200;
const STALE_STUB_MS = 24 * 3_600_000;
const KEY_FIELDS = ["date", "timestamp", "error_message", "root_cause", "file"];
const CONTENT_FIELDS = ["error_message", "root_cause", "fix", "file"];

/** Returns a key that identifies a row in every copy of the log. Null if the value isn't a row, or is an empty one. */
export function bugRowKey(row: unknown): string | null {
  if (!isObject(row)) return null;
  return typeof row.id === "string" ? row.id : syntheticBugKey(row);
}

/** Returns the key of a row without an id. Null if its other fields are empty, too. */
export function syntheticBugKey(row: BugLogRow): string | null {
  const parts = KEY_FIELDS.map((field) => textOf(row[field]).trim()).filter(Boolean);
  return parts.length === 0 ? null : `auto:${parts.join("|")}`.slice(0, KEY_LENGTH);
}

export function bugContentKey(row: BugLogRow): string {
  return CONTENT_FIELDS.map((field) => textOf(row[field])).join("\0");
}

export interface CleanedBugs {
  rows: BugLogRow[];
  /** How many rows each rule removed. */
  removed: {
    autoDetected: number;
    moduleLoadStubs: number;
    liveCheck: number;
    staleStubs: number;
    collapsed: number;
  };
}

/** Removes useless rows that hooks and checks have left in the log, and merges rows with the same content. */
export function cleanBugRows(rows: readonly BugLogRow[], now: Date): CleanedBugs {
  let kept = [...rows];
  const drop = (isNoise: (row: BugLogRow) => boolean) => {
    const before = kept.length;
    kept = kept.filter((row) => !isNoise(row));
    return before - kept.length;
  };
  const autoDetected = drop((row) => hasTag(row, "auto-detected"));
  const moduleLoadStubs = drop((row) => isEmptyStub(row) && isModuleLoadError(textOf(row.error_message)));
  const liveCheck = drop((row) => textOf(row.id).startsWith("zz-livecheck-"));
  const staleStubs = drop(
    (row) => isEmptyStub(row) && Date.parse(textOf(row.timestamp)) <= now.getTime() - STALE_STUB_MS,
  );
  const { bugs, removed: collapsed } = dedupeBugsByContent(kept);
  return { rows: bugs, removed: { autoDetected, moduleLoadStubs, liveCheck, staleStubs, collapsed } };
}

/** Checks whether nobody has filled in this row. A hook adds such a stub when a failing test passes again. */
function isEmptyStub(row: BugLogRow): boolean {
  return (
    hasTag(row, "auto-stub") &&
    hasTag(row, "red-to-green") &&
    isBlank(textOf(row.root_cause)) &&
    isBlank(textOf(row.fix))
  );
}

function isModuleLoadError(message: string): boolean {
  return (
    /\b(?:ERR_MODULE_NOT_FOUND|ModuleLoader\.)/.test(message) || /^[ \t]*Tests\s+no tests/m.test(message)
  );
}

/** Merges rows with the same content. Rows that can't be compared stay as they are, at the end. */
export function dedupeBugsByContent(rows: readonly BugLogRow[]): { bugs: BugLogRow[]; removed: number } {
  const groups = new Map<string, BugLogRow[]>();
  const others: BugLogRow[] = [];
  for (const row of rows) {
    if (typeof row.id !== "string" || isBlank(textOf(row.error_message))) {
      others.push(row);
      continue;
    }
    const key = bugContentKey(row);
    const group = groups.get(key);
    if (group) group.push(row);
    else groups.set(key, [row]);
  }
  const bugs = [...[...groups.values()].map(joinGroup), ...others];
  return { bugs, removed: rows.length - bugs.length };
}

function joinGroup(group: BugLogRow[]): BugLogRow {
  const first = group.reduce((least, row) => (textOf(row.id) < textOf(least.id) ? row : least));
  if (group.length === 1) return first;
  const joined = { ...first };
  const lastSeen = group
    .map((row) => textOf(row.last_seen))
    .sort()
    .at(-1);
  if (lastSeen) joined.last_seen = lastSeen;
  const tags = [...new Set(group.flatMap(tagsOf))];
  if (tags.length > 0) joined.tags = tags;
  if (group.some((row) => "occurrences" in row)) {
    joined.occurrences = Math.max(
      group.length,
      ...group.map((row) => validOccurrences(row.occurrences) ?? 1),
    );
  }
  return joined;
}

/** Returns the count as a whole number. Null if it isn't a valid count. */
export function validOccurrences(value: unknown): number | null {
  return typeof value === "number" && value >= 1 && value <= Number.MAX_SAFE_INTEGER
    ? Math.floor(value)
    : null;
}

function tagsOf(row: BugLogRow): unknown[] {
  return Array.isArray(row.tags) ? row.tags : [];
}

function hasTag(row: BugLogRow, tag: string): boolean {
  return tagsOf(row).includes(tag);
}

function isBlank(text: string): boolean {
  return text.trim() === "";
}

import { isObject, parseJson } from "../../../common/json.js";
import { threadSlices } from "../git/thread-time.js";
import { type BugLogRow, bugRowKey, cleanBugRows, validOccurrences } from "./bug-rows.js";
import { detectJsonIndent, serializerLikeFile } from "./json-style.js";

interface BugLog {
  version: unknown;
  bugs: unknown[];
  /** All fields of the file, in their original order. */
  fields: Record<string, unknown>;
}

/** Parses a bug log. Null if the text isn't one, because treating it as an empty log would lose its rows. */
function parseBugLog(text: string): BugLog | null {
  const fields = parseJson(text);
  if (!isObject(fields)) return null;
  const { version = 1, bugs = [] } = fields;
  return Array.isArray(bugs) ? { version, bugs, fields } : null;
}

type Slices = ReturnType<typeof threadSlices>;

/**
 * Parses both logs. Lets other work run after each one, because a team's log has thousands of rows. Null if either log
 * is damaged.
 */
async function parseBoth(a: string, b: string, slices: Slices): Promise<[BugLog, BugLog] | null> {
  const left = parseBugLog(a);
  await slices.next();
  const right = parseBugLog(b);
  await slices.next();
  return left && right && [left, right];
}

/**
 * Merges two logs: keeps each row once, removes useless ones, and sorts them so that every machine gets the same text.
 * Null if either log is damaged.
 */
export async function mergeBugLog(a: string, b: string, now = new Date()): Promise<string | null> {
  const slices = threadSlices();
  const logs = await parseBoth(a, b, slices);
  if (!logs) return null;
  const [left, right] = logs;
  const rows = new Map<string, BugLogRow>();
  for (const row of [...left.bugs, ...right.bugs]) {
    if (slices.isOver()) await slices.next();
    const key = bugRowKey(row);
    if (key === null || !isObject(row)) continue;
    const known = rows.get(key);
    rows.set(key, known ? pickRow(known, row) : withWholeOccurrences(row));
  }
  const { rows: bugs } = cleanBugRows([...rows.values()], now);
  await slices.next();
  bugs.sort(byIdThenText);
  await slices.next();
  const version = Math.max(versionNumber(left.version), versionNumber(right.version));
  return `${JSON.stringify({ version, bugs }, null, 2)}\n`;
}

function versionNumber(version: unknown): number {
  return typeof version === "number" && Number.isFinite(version) ? version : 1;
}

function withWholeOccurrences(row: BugLogRow): BugLogRow {
  return "occurrences" in row ? { ...row, occurrences: validOccurrences(row.occurrences) ?? 1 } : row;
}

/**
 * Returns the row that was seen last, or the one with more text if both were seen at the same time. It gets the higher
 * count of both. The result doesn't depend on which side a row comes from.
 */
function pickRow(known: BugLogRow, other: BugLogRow): BugLogRow {
  const rows = [known, other];
  const counts = rows.map((row) => validOccurrences(row.occurrences) ?? 1);
  const isCounted = rows.some((row) => "occurrences" in row);
  const [a = known, b = other] = isCounted
    ? rows.map((row) => ({ ...row, occurrences: Math.max(...counts) }))
    : rows;
  return compareWeight(a, b) >= 0 ? a : b;
}

function compareWeight(a: BugLogRow, b: BugLogRow): number {
  const [textA = "", textB = ""] = [a, b].map((row) => JSON.stringify({ ...row, occurrences: undefined }));
  return (
    compareText(lastSeen(a), lastSeen(b)) ||
    textA.length - textB.length ||
    compareText(textA, textB) ||
    // Now the rows can only differ in where the field `occurrences` is in their JSON. Even then, every machine must
    // choose the same row.
    compareText(JSON.stringify(a), JSON.stringify(b))
  );
}

function lastSeen(row: BugLogRow): string {
  return typeof row.last_seen === "string" ? row.last_seen : "";
}

function compareText(a: string, b: string): number {
  return a === b ? 0 : a < b ? -1 : 1;
}

/** All machines sort by the same language. Otherwise they would rewrite each other's files forever. */
const compareNames = new Intl.Collator("en").compare;

function byIdThenText(a: BugLogRow, b: BugLogRow): number {
  const [idA, idB] = [a.id, b.id].map((id) => (typeof id === "string" ? id : ""));
  return compareNames(idA ?? "", idB ?? "") || compareText(JSON.stringify(a), JSON.stringify(b));
}

/**
 * Returns the merged log in the order and style of the local file, so that its diff only shows the rows that changed.
 */
export async function localOrderBugLog(localText: string, mergedText: string): Promise<string> {
  const slices = threadSlices();
  const logs = await parseBoth(localText, mergedText, slices);
  if (!logs?.every(({ fields }) => "bugs" in fields)) return mergedText;
  const [local, merged] = logs;

  const left = new Map(merged.bugs.map((row) => [bugRowKey(row), row]));
  const kept: unknown[] = [];
  let changed = local.version !== merged.version;
  for (const row of local.bugs) {
    if (slices.isOver()) await slices.next();
    const key = bugRowKey(row);
    const successor = key === null ? undefined : left.get(key);
    if (successor === undefined) {
      changed = true;
      continue;
    }
    left.delete(key);
    kept.push(successor);
    changed ||= JSON.stringify(successor) !== JSON.stringify(row);
  }
  const added = [...left.values()];
  if (!changed && added.length === 0) return localText;
  const appended = changed || kept.length === 0 ? null : appendRows(localText, local, added);
  return (
    appended ?? `${serializerLikeFile(localText)({ version: merged.version, bugs: [...kept, ...added] })}\n`
  );
}

/**
 * Returns the file's text with additional rows. Null if the file doesn't end with its list of bugs, or if a closing
 * bracket isn't on its own line.
 */
function appendRows(text: string, log: BugLog, rows: unknown[]): string | null {
  const end = /(\r?\n)([ \t]*)\]\r?\n[ \t]*\}\s*$/.exec(text);
  if (!end || Object.keys(log.fields).at(-1) !== "bugs") return null;
  const [, lineBreak = "\n", indent = ""] = end;
  const rowIndent = indent + " ".repeat(detectJsonIndent(text));
  const write = serializerLikeFile(text);
  const written = rows.map((row) =>
    write(row)
      .split("\n")
      .map((line) => rowIndent + line)
      .join(lineBreak),
  );
  return [text.slice(0, end.index), ...written].join(`,${lineBreak}`) + text.slice(end.index);
}

/** Checks whether two logs have the same content, in any order of rows. */
export async function sameBugEntries(a: string, b: string): Promise<boolean> {
  const slices = threadSlices();
  const logs = await parseBoth(a, b, slices);
  if (!logs) return false;
  const [left, right] = logs;
  if (left.bugs.length !== right.bugs.length || besidesRows(left) !== besidesRows(right)) return false;
  const counts = new Map<string, number>();
  for (const row of left.bugs) {
    if (slices.isOver()) await slices.next();
    const text = JSON.stringify(row);
    counts.set(text, (counts.get(text) ?? 0) + 1);
  }
  for (const row of right.bugs) {
    if (slices.isOver()) await slices.next();
    const text = JSON.stringify(row);
    const count = counts.get(text) ?? 0;
    if (count === 0) return false;
    counts.set(text, count - 1);
  }
  return true;
}

function besidesRows({ version, fields }: BugLog): string {
  const others = Object.entries(fields).filter(([name]) => name !== "version" && name !== "bugs");
  return JSON.stringify([version, others.sort(([nameA], [nameB]) => compareText(nameA, nameB))]);
}

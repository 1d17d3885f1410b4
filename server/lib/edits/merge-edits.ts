import { isDeepStrictEqual } from "node:util";
import { CHANGED_ELSEWHERE, CHANGED_ELSEWHERE_SENTENCE } from "../../../common/changed-elsewhere.js";
import { isObject, type JsonObject, ownValue, textOf } from "../../../common/json.js";
import { RpcError } from "../rpc-error.js";
import { mergeTyped } from "./merge-texts.js";

interface MergeOptions {
  /** Fields that only make sense together, such as a host and its sign-in. They count as one value. */
  together?: readonly string[];
}

/**
 * Applies what a user changed in a form to a record that others may have changed in the meantime. The form sends all
 * fields or only the edited ones, and in `began` the values that they had when the editing started. Without `began`,
 * everything that was sent is saved as it is.
 *
 * Objects are merged by key, lists by their added and removed entries, and texts of several lines by line. If something
 * can't be merged, nothing is saved, and the page shows both versions. `stored` must have the form in which the page
 * gets it: with the same defaults, and without passwords. Call this inside the change of the record's file:
 *
 * `await updateJsonFile(path, (site) => mergeEdits(site, input.changes, input.began));`
 */
export async function mergeEdits<Stored extends object>(
  stored: Stored,
  sent: object,
  began: object | undefined,
  { together = [] }: MergeOptions = {},
): Promise<Stored> {
  if (!began) return { ...stored, ...withoutGaps(sent) };
  const clashes: string[] = [];
  const group = together.filter((field) => field in sent || field in began);
  const [typed, before, now] = [sent, began, stored].map((record) => pick(record, group));
  if (!isAlike(typed, before) && !isAlike(now, before) && !isAlike(now, typed)) clashes.push(...group);
  const changes = await mergeObjects(Object(stored), Object(sent), Object(began), clashes);
  if (clashes.length > 0) throw changedElsewhere(clashes);
  return { ...stored, ...changes };
}

/** Returns the error for fields that can't be saved, because this would undo what others have changed in them. */
export function changedElsewhere(fields: readonly string[]): RpcError {
  return new RpcError("CONFLICT", CHANGED_ELSEWHERE_SENTENCE, {
    type: CHANGED_ELSEWHERE,
    fields: [...new Set(fields)],
  });
}

/**
 * Merges what the user changed into a list whose rows have names, such as accounts. Throws if others have changed the
 * same row differently. Without `began`, replaces the whole list.
 */
export function mergeRows<Row>(
  stored: readonly Row[],
  sent: readonly Row[],
  began: readonly Row[] | undefined,
  nameOf: (row: Row) => string,
): Row[] {
  if (!began) return [...sent];
  if (isAlike(sent, began)) return [...stored];
  const clashes: string[] = [];
  const [now, typed, before] = [stored, sent, began].map(
    (rows) => new Map(rows.map((row) => [nameOf(row), row])),
  );
  const merged = [...new Set([...sent, ...stored].map(nameOf))].flatMap((name) => {
    const [theirs, ours, old] = [now, typed, before].map((rows) => rows?.get(name));
    const isOurs = !isAlike(ours, old);
    if (isOurs && !isAlike(theirs, old) && !isAlike(theirs, ours)) clashes.push(name);
    return (isOurs ? ours : theirs) ?? [];
  });
  if (clashes.length > 0) throw changedElsewhere(clashes);
  return merged;
}

/**
 * Merges two objects field by field. If a value can't be merged, adds its name to `clashes`, such as "overview.title"
 * for a nested field. An undefined value in the result removes the field.
 */
async function mergeObjects(
  stored: JsonObject,
  sent: JsonObject,
  began: JsonObject,
  clashes: string[],
): Promise<JsonObject> {
  const merged: [string, unknown][] = [];
  for (const key of new Set([...Object.keys(sent), ...Object.keys(began)])) {
    const [now, typed, before] = [stored, sent, began].map((from) => ownValue(from, key));
    merged.push([key, await mergeValues(key, now, typed, before, clashes)]);
  }
  return { ...stored, ...Object.fromEntries(merged) };
}

async function mergeValues(
  key: string,
  stored: unknown,
  sent: unknown,
  began: unknown,
  clashes: string[],
): Promise<unknown> {
  if (isAlike(sent, began)) return stored;
  if (isObject(sent) && isObject(began)) {
    const inner: string[] = [];
    const merged = await mergeObjects(isObject(stored) ? stored : {}, sent, began, inner);
    clashes.push(...inner.map((name) => `${key}.${name}`));
    return withoutGaps(merged);
  }
  if (isAlike(stored, began) || isAlike(stored, sent)) return sent;
  // A list may be sent as null if the user removed its last entry.
  if (Array.isArray(sent) || (Array.isArray(began) && !sent)) {
    const [now, typed, before] = [listOf(stored), listOf(sent), listOf(began)];
    if (!haveSameRowChanged(now, typed, before)) return mergeRows(now, typed, before, JSON.stringify);
    clashes.push(key);
    return stored;
  }
  const texts = { local: textOf(sent), base: textOf(began), incoming: textOf(stored) };
  const isLong = Object.values(texts).some((text) => text.includes("\n"));
  const merged = isLong ? await mergeTyped(texts) : null;
  if (merged === null) clashes.push(key);
  return merged;
}

/**
 * Whether both sides changed the same row of a list whose rows have no names, such as packages with prices. Merging
 * would keep both versions of the row.
 */
function haveSameRowChanged(now: readonly unknown[], typed: readonly unknown[], before: readonly unknown[]) {
  const [theirs, ours, old] = [now, typed, before].map(
    (rows) => new Set(rows.map((row) => JSON.stringify(row))),
  );
  const isGone = (row: unknown) => {
    const text = JSON.stringify(row);
    return isObject(row) && !theirs?.has(text) && !ours?.has(text);
  };
  return before.some(isGone) && [...(theirs ?? []), ...(ours ?? [])].some((text) => !old?.has(text));
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

const pick = (record: object, fields: readonly string[]) =>
  Object.fromEntries(Object.entries(record).filter(([key]) => fields.includes(key)));

const withoutGaps = (record: object) =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined));

/** Treats missing, null and empty values as equal, because records differ in how they store them. */
function isAlike(one: unknown, other: unknown): boolean {
  return isDeepStrictEqual(withoutBlanks(one), withoutBlanks(other));
}

function withoutBlanks(value: unknown): unknown {
  if (typeof value === "string") return value.replaceAll("\r\n", "\n") || undefined;
  if (Array.isArray(value)) return value.length > 0 ? value.map(withoutBlanks) : undefined;
  if (!isObject(value)) return value ?? undefined;
  const filled = withoutGaps(
    Object.fromEntries(Object.entries(value).map(([key, part]) => [key, withoutBlanks(part)])),
  );
  return Object.keys(filled).length > 0 ? filled : undefined;
}

import { isObject, ownValue } from "../json.js";

/**
 * Agents usually return the right keys, but often values of the wrong type. These functions make the best of any value
 * and never throw.
 */

/** Returns a value as text: converts numbers and joins lists. An object or a boolean becomes an empty string. */
export function looseText(value: unknown): string {
  if (typeof value === "string") return value;
  if (typeof value === "number") return String(value);
  if (!Array.isArray(value)) return "";
  const parts = looseTexts(value);
  return parts.join(parts.every((part) => /[.!?]$/.test(part)) ? " " : ", ");
}

/** Reads a number, even from a text such as "$1,200". Null if there is none. */
export function looseNumber(value: unknown): number | null {
  if (typeof value !== "string") return Number.isFinite(value) ? Number(value) : null;
  const digits = value.replace(/[^\d.-]/g, "");
  return digits !== "" && Number.isFinite(Number(digits)) ? Number(digits) : null;
}

/** Turns a single value into a list, and removes empty entries. */
export function looseList(value: unknown): unknown[] {
  const list = Array.isArray(value) ? value : [value];
  return list.filter((entry) => entry !== undefined && entry !== null && entry !== "");
}

export function looseTexts(value: unknown): string[] {
  return looseList(value)
    .map((entry) => looseText(entry).trim())
    .filter(Boolean);
}

export interface LooseRecord {
  text(key: string): string;
  texts(key: string): string[];
  list(key: string): unknown[];
  record(key: string, lead: string): LooseRecord;
  /** Returns a field's value unchanged. */
  value(key: string): unknown;
}

/** Reads the fields of a record. If the value isn't a record, it counts as the field `lead`. */
export function looseRecord(value: unknown, lead: string): LooseRecord {
  const fields = isObject(value) ? value : { [lead]: value };
  const field = (key: string) => ownValue(fields, key);
  return {
    value: field,
    text: (key) => looseText(field(key)),
    texts: (key) => looseTexts(field(key)),
    list: (key) => looseList(field(key)),
    record: (key, itsLead) => looseRecord(field(key), itsLead),
  };
}

import { isObject, ownValue } from "../json.js";

/**
 * What an agent was asked to write has the right keys and often the wrong shapes. These steps make the best of any
 * value and never fail.
 */

/** A number becomes a text, a list one sentence after another, and what says nothing the empty text. */
export function looseText(value: unknown): string {
  if (typeof value === "string") return value;
  if (typeof value === "number") return String(value);
  if (!Array.isArray(value)) return "";
  const parts = looseTexts(value);
  return parts.join(parts.every((part) => /[.!?]$/.test(part)) ? " " : ", ");
}

/** Null where there is no number. "$1,200" is one. */
export function looseNumber(value: unknown): number | null {
  if (typeof value !== "string") return Number.isFinite(value) ? Number(value) : null;
  const digits = value.replace(/[^\d.-]/g, "");
  return digits !== "" && Number.isFinite(Number(digits)) ? Number(digits) : null;
}

/** A single value becomes a list of one. */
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
  /** As it stands. */
  value(key: string): unknown;
}

/** The fields of a record. Where a bare text stands in its place, that is its `lead`. */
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

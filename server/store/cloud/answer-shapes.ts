import { isObject, type JsonObject } from "../../../common/json.js";

/**
 * What an answer of the team cloud has to be. Every zod schema is one; those below do without zod, which agents' hooks
 * don't load. An answer without a body is undefined.
 */
export interface AnswerShape<T> {
  safeParse(value: unknown): { success: true; data: T } | { success: false };
}

/** Words that a change may be confirmed with, or none. Nobody needs them. */
export const NOTHING = "nothing";

/** Bytes, whatever they mean. */
export const FILE = "file";

/** Any object. What it holds is handed on as it comes. */
export function anObject<T extends object = JsonObject>(): AnswerShape<T> {
  return shape((value): value is T => isObject(value));
}

/** Any list, of which the same is true. */
export function aList<T = unknown>(): AnswerShape<T[]> {
  return shape((value): value is T[] => Array.isArray(value));
}

/** The same object, or null where a change was confirmed without a word. */
export function anObjectOrNothing<T extends object = JsonObject>(): AnswerShape<T | null> {
  return {
    safeParse: (value) =>
      value === undefined || value === null ? { success: true, data: null } : anObject<T>().safeParse(value),
  };
}

/** Whatever JSON has, or nothing, for callers who look at it themselves. */
export const ANYTHING: AnswerShape<unknown> = { safeParse: (data) => ({ success: true, data }) };

function shape<T>(isOne: (value: unknown) => value is T): AnswerShape<T> {
  return { safeParse: (value) => (isOne(value) ? { success: true, data: value } : { success: false }) };
}

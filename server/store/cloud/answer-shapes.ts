import { isObject, type JsonObject } from "../../../common/json.js";

/**
 * Checks whether an answer of the team cloud has the expected form. You can pass any zod schema. The shapes below work
 * without zod, because agents' hooks don't load it. If an answer has no body, `safeParse` gets `undefined`.
 */
export interface AnswerShape<T> {
  safeParse(value: unknown): { success: true; data: T } | { success: false };
}

/** Pass this for changes whose answer isn't needed. The answer may be a short text or empty. */
export const NOTHING = "nothing";

/** Pass this for files, whose content isn't checked. */
export const FILE = "file";

/** Accepts any object, whatever it contains. */
export function anObject<T extends object = JsonObject>(): AnswerShape<T> {
  return shape((value): value is T => isObject(value));
}

/** Accepts any list, whatever it contains. */
export function aList<T = unknown>(): AnswerShape<T[]> {
  return shape((value): value is T[] => Array.isArray(value));
}

/** Accepts any object, or null if a change was confirmed without one. */
export function anObjectOrNothing<T extends object = JsonObject>(): AnswerShape<T | null> {
  return {
    safeParse: (value) =>
      value === undefined || value === null ? { success: true, data: null } : anObject<T>().safeParse(value),
  };
}

/** Accepts any JSON or nothing, for callers that check the answer themselves. */
export const ANYTHING: AnswerShape<unknown> = { safeParse: (data) => ({ success: true, data }) };

function shape<T>(isOne: (value: unknown) => value is T): AnswerShape<T> {
  return { safeParse: (value) => (isOne(value) ? { success: true, data: value } : { success: false }) };
}

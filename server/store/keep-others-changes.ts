import { isDeepStrictEqual } from "node:util";
import { isObject, ownEntries } from "../../common/json.js";

/**
 * Merges a section from a form with what others have changed since. `value` is what the form sends, `known` what it was
 * shown, and `stored` what is stored now. Fields that the form hasn't changed keep their stored value.
 */
export function keepOthersChanges(value: unknown, known: unknown, stored: unknown): unknown {
  if (!isObject(value) || !isObject(stored)) return value;
  const shown = new Map(ownEntries(known));
  const next = new Map(Object.entries(value));
  for (const [key, theirs] of Object.entries(stored)) {
    const mine = next.get(key);
    const isUntouched = isDeepStrictEqual(mine, shown.get(key));
    if (isUntouched) next.set(key, theirs);
    else if (mine !== undefined) next.set(key, keepOthersChanges(mine, shown.get(key), theirs));
  }
  return Object.fromEntries(next);
}

import { isDeepStrictEqual } from "node:util";
import { isObject, ownEntries } from "../../common/json.js";

/**
 * Returns `value` with what others have changed in `stored` since `known` was read. A form sends its whole section back
 * but only knows what it was shown. Fields that `value` itself changes keep its value.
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

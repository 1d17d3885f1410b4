import type { FocusSession, FocusSetupPatch } from "../../../common/records/focus-session.js";

/** The record as it will be. Null removes a field. */
export function withChanges(session: FocusSession, patches: readonly FocusSetupPatch[]): FocusSession {
  if (patches.length === 0) return session;
  const next = { ...session };
  for (const patch of patches) {
    for (const [field, value] of Object.entries(patch)) {
      if (value === null) Reflect.deleteProperty(next, field);
      else if (value !== undefined) Reflect.set(next, field, value);
    }
  }
  return next;
}

import type { FocusSession, FocusSetupPatch } from "../../../common/records/focus-session.js";

/**
 * The record as it will be; null removes a field. Its folder is that of the server until the change is stored, since
 * all that the page asks about it would be answered for the old one.
 */
export function withChanges(session: FocusSession, patches: readonly FocusSetupPatch[]): FocusSession {
  if (patches.length === 0) return session;
  const next = { ...session };
  for (const patch of patches) {
    for (const [field, value] of Object.entries(patch)) {
      if (value === null) Reflect.deleteProperty(next, field);
      else if (value !== undefined) Reflect.set(next, field, value);
    }
  }
  return { ...next, workingProjectDir: session.workingProjectDir };
}

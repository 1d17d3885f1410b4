import type { FocusSession, FocusSetupPatch } from "../../../common/records/focus-session.js";

/**
 * Returns the session with the changes that are still being saved. In a change, null removes a field. The working
 * folder stays the old one until the change is stored, because the server still answers requests for the old folder.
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

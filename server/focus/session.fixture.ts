import { type FocusSession, focusSessionSchema } from "../../common/records/focus-session.js";

/** Returns a session as if it had been read from its file. */
export function aSession(fields: Partial<FocusSession> = {}): FocusSession {
  const created = "2026-03-10T09:00:00.000Z";
  return focusSessionSchema.parse({ id: "f1", createdAt: created, updatedAt: created, ...fields });
}

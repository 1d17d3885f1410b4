import { type FocusSession, focusSessionSchema } from "../../common/records/focus-session.js";

/** A session as its file would give it. */
export function aSession(fields: Partial<FocusSession> = {}): FocusSession {
  const created = "2026-03-10T09:00:00.000Z";
  return focusSessionSchema.parse({ id: "f1", createdAt: created, updatedAt: created, ...fields });
}

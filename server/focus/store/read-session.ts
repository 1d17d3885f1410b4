import { isObject, type JsonObject } from "../../../common/json.js";
import { type FocusSession, focusSessionSchema } from "../../../common/records/focus-session.js";
import { migrateChecklistNote, migrateTimeSegments } from "./migrations.js";

/** Converts the content of a session's file to the current format. Null if it is invalid. */
export function parseSession(raw: unknown): FocusSession | null {
  if (!isObject(raw)) return null;
  const current: JsonObject = migrateChecklistNote(migrateTimeSegments(raw));
  return focusSessionSchema.safeParse(current).data ?? null;
}

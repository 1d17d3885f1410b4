import { isObject, type JsonObject } from "../../../common/json.js";
import { type FocusSession, focusSessionSchema } from "../../../common/records/focus-session.js";
import { migrateChecklistNote, migrateTimeSegments } from "./migrations.js";

/** The record that a session's file holds, in today's form; null when it holds none. */
export function sessionFrom(raw: unknown): FocusSession | null {
  if (!isObject(raw)) return null;
  const current: JsonObject = migrateChecklistNote(migrateTimeSegments(raw));
  return focusSessionSchema.safeParse(current).data ?? null;
}

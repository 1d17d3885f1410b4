import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { isWorthKeeping } from "../../../common/focus/worth-keeping.js";
import type { FocusSession } from "../../../common/records/focus-session.js";
import { isMissing } from "../../lib/file-error.js";
import { getFocusAssetsDir } from "../../store/paths.js";

/** Returns the folder with the files that the user attached to a session. */
export function attachedFilesDir(sessionId: string): string {
  return join(getFocusAssetsDir(sessionId), "files");
}

/**
 * Whether a session is unsaved and has no content worth keeping. False if the folder with its attached files can't be
 * read, because it may contain some.
 */
export async function isBlankSession(session: FocusSession): Promise<boolean> {
  if (session.saved || isWorthKeeping(session)) return false;
  try {
    return (await readdir(attachedFilesDir(session.id))).length === 0;
  } catch (error) {
    return isMissing(error);
  }
}

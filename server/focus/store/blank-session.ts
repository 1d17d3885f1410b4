import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { isWorthKeeping } from "../../../common/focus/worth-keeping.js";
import type { FocusSession } from "../../../common/records/focus-session.js";
import { isMissing } from "../../lib/file-error.js";
import { getFocusAssetsDir } from "../../store/paths.js";

/** Where the files lie that the user attached to a session. */
export function attachedFilesDir(sessionId: string): string {
  return join(getFocusAssetsDir(sessionId), "files");
}

/** Whether nobody would miss a session. A folder that can't be read may hold something. */
export async function isBlankSession(session: FocusSession): Promise<boolean> {
  if (session.saved || isWorthKeeping(session)) return false;
  try {
    return (await readdir(attachedFilesDir(session.id))).length === 0;
  } catch (error) {
    return isMissing(error);
  }
}

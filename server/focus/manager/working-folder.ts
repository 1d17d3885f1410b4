import type { FocusSession } from "../../../common/records/focus-session.js";
import { isFolder } from "../../lib/file-there.js";

/** The folder that a session's programs run in. */
export async function requireWorkingFolder({ workingProjectDir }: FocusSession): Promise<string> {
  if (workingProjectDir === "" || !(await isFolder(workingProjectDir)))
    throw new Error("Working project directory does not exist");
  return workingProjectDir;
}

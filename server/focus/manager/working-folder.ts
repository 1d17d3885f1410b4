import { stat } from "node:fs/promises";
import type { FocusSession } from "../../../common/records/focus-session.js";

/** The folder that a session's programs run in. */
export async function requireWorkingFolder({ workingProjectDir }: FocusSession): Promise<string> {
  const isThere =
    workingProjectDir !== "" &&
    (await stat(workingProjectDir).then(
      (stats) => stats.isDirectory(),
      () => false,
    ));
  if (!isThere) throw new Error("Working project directory does not exist");
  return workingProjectDir;
}

import { existsSync } from "node:fs";
import { rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { isFolder } from "../../lib/file-there.js";
import { errorMessage } from "../../lib/log.js";
import { announce } from "../announce.js";
import { holdsContent, namesIn, stubBackupOf } from "./folders.js";

/**
 * Moves the data of the Focus workspace, which used to be called Videde. Never overwrites sessions: if both folders may
 * contain some, the user has to choose.
 */
export async function migrateVidedeData(
  dataDir: string,
  warn = announce,
  error = announce,
): Promise<"none" | "both-exist" | "failed" | "moved"> {
  for (const name of ["mcp-overrides", "buffers"]) await removeLeftOvers(join(dataDir, name));
  const videde = join(dataDir, "videde");
  const focus = join(dataDir, "focus");
  if (!(await isFolder(videde))) return "none";
  if (await holdsContent(join(focus, "sessions"))) {
    warn(
      `both ${videde} and ${focus} hold sessions; nothing was moved. Move the sessions you want from ` +
        `${join(videde, "sessions")} into ${join(focus, "sessions")} by hand.`,
    );
    return "both-exist";
  }
  try {
    if (existsSync(focus)) await rename(focus, stubBackupOf(focus));
    await rename(videde, focus);
  } catch (reason) {
    error(`could not move ${videde} to ${focus}: ${errorMessage(reason)}`);
    return "failed";
  }
  warn(`moved Videde sessions ${videde} to ${focus}`);
  return "moved";
}

async function removeLeftOvers(folder: string): Promise<void> {
  for (const name of await namesIn(folder)) {
    if (name.startsWith("__videde__"))
      await rm(join(folder, name), { force: true, recursive: true }).catch(() => undefined);
  }
}

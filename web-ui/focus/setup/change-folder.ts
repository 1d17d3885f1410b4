import { pageCache } from "../../shell/page-cache.js";
import { discardUnsavedFiles } from "../../shell/unsaved-files.js";
import { changeSetup } from "../session/setup-changes.js";
import { confirmFolderChange } from "./confirm-folder-change.js";

/** Gives a session another working folder. False when the user keeps what is unsaved in the old one. */
export async function changeFolder(sessionId: string, workingProjectDir: string): Promise<boolean> {
  if (!(await confirmFolderChange())) return false;
  await changeSetup(sessionId, { workingProjectDir });
  discardUnsavedFiles();
  void pageCache.focus.git.status.invalidate({ sessionId });
  return true;
}

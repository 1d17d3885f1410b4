import { pageCache } from "../../shell/page-cache.js";
import { discardUnsavedFiles } from "../../shell/unsaved-files.js";
import { changeSetup } from "../session/setup-changes.js";
import { confirmFolderChange } from "./confirm-folder-change.js";

/** Changes a session's working folder. Returns false if the user would rather keep unsaved edits in the old one. */
export async function changeFolder(sessionId: string, workingProjectDir: string): Promise<boolean> {
  if (!(await confirmFolderChange())) return false;
  await changeSetup(sessionId, { workingProjectDir });
  discardUnsavedFiles();
  void pageCache.focus.git.status.invalidate({ sessionId });
  return true;
}

import type { FocusSession, FocusSetupPatch } from "../../../common/records/focus-session.js";
import { diskIsAway, isDiskAway } from "../../agents/git/disk-away.js";
import { isFolder } from "../../lib/file-there.js";
import { RpcError } from "../../lib/rpc-error.js";
import { typedFolder } from "../../lib/typed-folder.js";
import { keepWorktree } from "../cards/own-worktree.js";

/** The folder that a session's programs run in. A worktree that somebody has removed comes back. */
export async function requireWorkingFolder(session: FocusSession): Promise<string> {
  await keepWorktree(session);
  const { workingProjectDir } = session;
  if (workingProjectDir === "" || !(await isFolder(workingProjectDir)))
    throw new Error("Working project directory does not exist");
  if (await isDiskAway(workingProjectDir)) throw new Error(diskIsAway(workingProjectDir, "try again"));
  return workingProjectDir;
}

/** The same change with the folder that was typed as it is stored. One that is not there is refused while it can be mended. */
export async function withFoundFolder(patch: FocusSetupPatch): Promise<FocusSetupPatch> {
  if (patch.workingProjectDir === undefined) return patch;
  const folder = typedFolder(patch.workingProjectDir);
  if (folder && !(await isFolder(folder))) throw new RpcError("BAD_REQUEST", `${folder} does not exist.`);
  return { ...patch, workingProjectDir: folder };
}

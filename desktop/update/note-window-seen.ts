import { errorMessage } from "../../server/lib/log.js";
import { getPkgVersion, isPackagedBuild, realRoot } from "../../server/lib/program.js";
import { getDesktopLogPath } from "../../server/store/paths.js";
import { desktopLog } from "../log.js";
import { okBox } from "../platform/message-box.js";
import type { DesktopWindow } from "../platform/types.js";
import type { Shell } from "../shell.js";
import { endTrial, installationOf, noteFailed } from "./installation.js";

/**
 * Notes that this version works, because its window has loaded. If this version only runs because a newer one didn't
 * start, marks the newer one as failed. This doesn't happen earlier, because without a browser neither version would
 * start.
 */
export function noteWindowSeen(shell: Shell, window: DesktopWindow): void {
  if (!isPackagedBuild()) return;
  const { failedUpdate } = shell;
  shell.failedUpdate = null;
  try {
    const installation = installationOf(realRoot());
    endTrial(installation);
    if (failedUpdate) noteFailed(installation, failedUpdate);
  } catch (error) {
    desktopLog(`update error: ${errorMessage(error)}`);
  }
  if (failedUpdate) void shell.platform.showBox(failedUpdateBox(failedUpdate), window).catch(() => undefined);
}

const failedUpdateBox = (version: string) =>
  okBox({
    kind: "warning",
    title: "Update failed",
    message: `Plenara ${version} did not start, so ${getPkgVersion()} runs again.`,
    detail: `Log: ${getDesktopLogPath()}`,
  });

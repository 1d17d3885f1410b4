import { errorMessage } from "../../server/lib/log.js";
import { getPkgVersion, isPackagedBuild, realRoot } from "../../server/lib/program.js";
import { getDesktopLogPath } from "../../server/store/paths.js";
import { desktopLog } from "../log.js";
import { okBox } from "../platform/message-box.js";
import type { DesktopWindow } from "../platform/types.js";
import type { Shell } from "../shell.js";
import { endTrial, installationOf, noteFailed } from "./installation.js";

/**
 * A window has loaded, so this version works here. Where it came back for a newer one, that one is to blame only now:
 * without a browser, both fail.
 */
export function windowSeen(shell: Shell, window: DesktopWindow): void {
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

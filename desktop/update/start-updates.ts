import { isPackagedBuild } from "../../server/lib/program.js";
import { desktopLog } from "../log.js";
import type { DesktopWindow } from "../platform/types.js";
import { runningSessionCount, shutdownForUpdate } from "../quit.js";
import type { Shell } from "../shell.js";
import { autoUpdateEnabled, RESTART_NOW, restartPrompt, setupAutoUpdate } from "./auto-update.js";
import { isFeedPresent } from "./feed.js";

/**
 * Starts the checks for updates once the board is on the screen. After a sign-in, the new start replaces the checks of
 * the earlier one.
 */
export function startUpdates(shell: Shell, window: DesktopWindow): void {
  const { platform, serverMode } = shell;
  shell.stopUpdates();
  shell.stopUpdates = setupAutoUpdate({
    updater: platform.updater,
    enabled: autoUpdateEnabled({
      isPackaged: isPackagedBuild(),
      feedPresent: isFeedPresent(),
      serverMode,
      env: process.env,
    }),
    log: desktopLog,
    runningSessionCount: () => runningSessionCount(shell),
    askToRestart: async (version, running) =>
      (await platform.showBox(restartPrompt(version, running), window)) === RESTART_NOW,
    shutdownForUpdate: () => shutdownForUpdate(shell),
  });
}

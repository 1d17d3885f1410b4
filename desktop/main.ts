/*
 * Starts the desktop application: first a possible new version, then the lock on the data folder,
 * then the platform and the shell that the quit handlers act on. The first two steps can end the
 * process, so they come before anything opens a window. An error from `startDesktop` goes to
 * `showFatal`, which needs the shell. An earlier one rejects `main` and reaches only the log and
 * standard error.
 */
import { surviveClosedOutputs } from "../server/boot/closed-outputs.js";
import { readOwnerRecord } from "../server/boot/ownership.js";
import { leaveNpmEnvironment } from "../server/boot/user-environment.js";
import { errorMessage } from "../server/lib/log.js";
import { browserFolder } from "../server/lib/process/browser-folder.js";
import { findChrome } from "../server/lib/process/find-chrome.js";
import { isPackagedBuild } from "../server/lib/program.js";
import { loadConfig } from "../server/store/config.js";
import { getDataDir, getDesktopBrowserDir, getDesktopWindowPath } from "../server/store/paths.js";
import { showFatal, stackOf } from "./fatal.js";
import { desktopLog } from "./log.js";
import { positionFile } from "./platform/browser/window-position.js";
import { createPlatform } from "./platform/index.js";
import { takeInstanceLock } from "./platform/instance-lock.js";
import { quit } from "./quit.js";
import { createShell } from "./shell.js";
import { portsFrom } from "./start/probes.js";
import { startDesktop } from "./start/start-desktop.js";
import { startNewVersion } from "./update/first-start.js";
import { createUpdater } from "./update/updater.js";

// Node.js ends the process if nothing is left to do, for example if the start waits for something that never happens.
// This must not look like a success.
process.exitCode = 1;
surviveClosedOutputs();
// With these two listeners, Node.js logs a stray error and keeps running, instead of ending the
// process.
process.on("uncaughtException", (error) => desktopLog(`[uncaughtException] ${stackOf(error)}`));
process.on("unhandledRejection", (reason) => desktopLog(`[unhandledRejection] ${stackOf(reason)}`));
leaveNpmEnvironment();
main().catch((error: unknown) => {
  desktopLog(`fatal: ${stackOf(error)}`);
  // Exits only in the callback, because `process.exit` could cut off a message that is still being
  // written.
  process.stderr.write(`${errorMessage(error)}\n`, () => process.exit(1));
});

async function main(): Promise<void> {
  const start = isPackagedBuild() ? await startNewVersion({ log: desktopLog }) : null;
  if (start && "exitCode" in start) process.exit(start.exitCode);

  // The lock needs its callback before the platform and the shell exist. The callback goes through
  // this variable, so another start does nothing until the real handler is assigned below.
  let startedAgain: () => void = () => undefined;
  const lock = await takeInstanceLock(getDataDir(), () => startedAgain());
  // Another instance is already running and now shows its window.
  if (!lock) process.exit(0);

  const endProcess = (code: number) => process.exit(code);
  const executable = findChrome();
  const platform = createPlatform({
    executable,
    profileDir: browserFolder(executable, getDesktopBrowserDir()),
    getPorts: possiblePorts,
    positionFile: positionFile(getDesktopWindowPath()),
    updater: createUpdater({ log: desktopLog, endProcess }),
    endProcess,
    log: desktopLog,
  });
  const shell = createShell(platform, lock);
  shell.failedUpdate = start?.failedVersion ?? null;
  startedAgain = () => {
    void platform.bringToFront();
    shell.startedAgain();
  };
  platform.onQuit(() => void quit(shell));
  platform.onAllWindowsClosed(() => {
    // `showFatal` sets `isRestarting` before it closes the windows. Without this check, the
    // application would begin to quit before its message box appears.
    if (!shell.isRestarting) void quit(shell);
  });
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
    process.on(signal, () => void quit(shell, { isUnasked: true }));
  }
  await startDesktop(shell).catch((error: unknown) => showFatal(shell, error));
}

/** Returns the ports where the board may be served, because the browser needs them before one is chosen. */
async function possiblePorts(): Promise<number[]> {
  const [config, owner] = await Promise.all([loadConfig().catch(() => null), readOwnerRecord()]);
  // A config that can't be loaded and a missing owner both count as port 0, which the filter
  // drops. The set removes a port that both name.
  return [...new Set([...portsFrom(config?.port ?? 0), owner?.port ?? 0])].filter((port) => port > 0);
}

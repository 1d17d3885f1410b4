import { errorMessage } from "../../server/lib/log.js";
import type { MessageBox, Updater } from "../platform/types.js";

interface UpdateCircumstances {
  isPackaged: boolean;
  feedPresent: boolean;
  serverMode: "join" | "boot" | null;
  env: NodeJS.ProcessEnv;
}

/**
 * Whether this process updates itself. It doesn't if it uses the server of another process, because it can't replace
 * that server.
 */
export function autoUpdateEnabled({
  isPackaged,
  feedPresent,
  serverMode,
  env,
}: UpdateCircumstances): boolean {
  return isPackaged && feedPresent && serverMode === "boot" && env.PLENARA_NO_AUTO_UPDATE !== "1";
}

export interface AutoUpdateOptions {
  updater: Updater;
  enabled: boolean;
  log(line: string): void;
  runningSessionCount(): Promise<number>;
  /** Asks the user. Returns true for "Restart now". */
  askToRestart(version: string, runningSessions: number): Promise<boolean>;
  /** Ends everything but the process. Returns false if the user has unsaved text and stays. */
  shutdownForUpdate(): Promise<boolean>;
  /** Repeats a task. Returns a function that stops it. */
  every?(ms: number, task: () => void): () => void;
}

const CHECK_EVERY_MS = 14_400_000;

function repeat(ms: number, task: () => void): () => void {
  const timer = setInterval(task, ms);
  timer.unref();
  return () => clearInterval(timer);
}

/** Checks for updates now and every few hours. Returns a function that stops the checks. */
export function setupAutoUpdate(options: AutoUpdateOptions): () => void {
  if (!options.enabled) {
    options.log("auto-update disabled (dev build or no update feed)");
    return () => undefined;
  }
  let isStopped = false;
  const check = () => void checkForUpdate(options, () => isStopped);
  check();
  const stopRepeating = (options.every ?? repeat)(CHECK_EVERY_MS, check);
  return () => {
    isStopped = true;
    stopRepeating();
  };
}

export async function checkForUpdate(options: AutoUpdateOptions, isStopped = () => false): Promise<void> {
  const { updater, log } = options;
  const update = await updater.check().catch((error: unknown) => {
    log(`update check failed: ${errorMessage(error)}`);
    return null;
  });
  if (!update) return;
  log(`update available: ${update.version}`);
  try {
    await update.download();
    // If the application has started over in the meantime, its new start asks the user in its own window.
    if (!isStopped()) await offerUpdateRestart(options, update.version);
  } catch (error) {
    log(`update error: ${errorMessage(error)}`);
  }
}

export async function offerUpdateRestart(options: AutoUpdateOptions, version: string): Promise<void> {
  const { updater, log } = options;
  const running = await options.runningSessionCount().catch(() => 0);
  const defer = () => log(`update ${version} deferred; will install on next quit`);
  if (!(await options.askToRestart(version, running))) return defer();
  log(`installing update ${version}: shutting down sessions`);
  if (await options.shutdownForUpdate()) updater.quitAndInstall();
  else defer();
}

export const RESTART_NOW = 0;

export function restartPrompt(
  version: string,
  runningSessions: number,
  platform = process.platform,
): MessageBox {
  return {
    kind: "info",
    title: "Update ready",
    message: `Plenara ${version} is ready to install.`,
    detail: restartPromptDetail(runningSessions, platform),
    buttons: ["Restart now", "Later"],
    defaultButton: RESTART_NOW,
    dismissed: 1,
    isUnasked: true,
  };
}

export function restartPromptDetail(runningSessions: number, platform: NodeJS.Platform): string {
  if (platform !== "win32" || runningSessions === 0)
    return "Restart now to update, or keep working and it will install the next time you quit.";
  const sessions = runningSessions === 1 ? "session" : "sessions";
  return `${runningSessions} running ${sessions} will end. Sessions do not survive a restart on Windows. Choose Later and it installs the next time you quit.`;
}

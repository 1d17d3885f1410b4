import { readlink } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { killTree, signal } from "../../agents/terminal/process-tree.js";
import { browserFolder } from "../../lib/process/browser-folder.js";
import { findChrome } from "../../lib/process/find-chrome.js";
import { runProcess } from "../../lib/process/run-process.js";
import { wait } from "../../lib/wait.js";
import { getAdsDir } from "../../store/paths.js";

const CLOSING_LIMIT_MS = 5_000;
const POLL_MS = 50;
const MAX_LISTING_BYTES = 10_000_000;

/**
 * The Chrome profile with the user's sign-in for Google Ads. It is in this folder because chips can't read that, and
 * because we end browsers with a profile there once their agent is gone.
 */
export const adsProfileDir = () =>
  browserFolder(findChrome(), join(homedir(), ".cache", "chrome-devtools-mcp", "google-ads"));

export interface ProfileHolder {
  pid: number;
  /** Whether an agent controls the browser. Otherwise, it is a window in which the user signs in. */
  isRemoteControlled: boolean;
}

/**
 * Returns the browser that has the profile open. Null if there is none. Always null on Windows, where we can't find
 * that out.
 */
export async function holderOfProfile(profile = adsProfileDir()): Promise<ProfileHolder | null> {
  // Read the browser's process id from Chrome's lock, a link whose target ends in that id. The lock remains if the
  // browser is killed, so the id may be out of date.
  const lock = await readlink(join(profile, "SingletonLock")).catch(() => "");
  const pid = Number(/-(\d+)$/.exec(lock)?.[1] ?? 0);
  if (pid <= 1) return null;
  const { code, stdout } = await runProcess("ps", ["-ww", "-o", "command=", "-p", String(pid)]);
  // Ignore a process that got the browser's id after the browser had ended.
  if (code !== 0 || !stdout.includes(profile)) return null;
  return { pid, isRemoteControlled: stdout.includes("--remote-debugging-") };
}

/**
 * Ends the browser like Ctrl+C does, and kills it if it doesn't end in time. If it were killed at once, it would lose
 * the cookies of a new sign-in.
 */
export async function closeHolder({ pid }: ProfileHolder): Promise<void> {
  signal(pid, "SIGINT");
  for (const deadline = Date.now() + CLOSING_LIMIT_MS; Date.now() < deadline; await wait(POLL_MS)) {
    if ((await holderOfProfile())?.pid !== pid) return;
  }
  signal(pid, "SIGKILL");
}

/**
 * The path of the configuration that gives an agent its browser. It is part of the agent's command, so we also use it
 * to find these agents among all processes.
 */
export const getBrowserConfigPath = () => join(getAdsDir(), "browser-mcp.json");

/** The configuration path for which `endLeftOverAgents` has already run. */
let clearedFor = "";

/** Ends agents that a killed server left running, because they would still be using the browser. */
export async function endLeftOverAgents(): Promise<void> {
  const config = getBrowserConfigPath();
  if (clearedFor === config) return;
  const { stdout } = await runProcess("ps", ["-axww", "-o", "pid=,command="], {
    maxBytes: MAX_LISTING_BYTES,
  });
  const pids = stdout.split("\n").flatMap((entry) => {
    const [, pid, command = ""] = /^\s*(\d+)\s+(.+)$/.exec(entry) ?? [];
    return pid && command.includes("--mcp-config") && command.includes(config) ? [Number(pid)] : [];
  });
  await Promise.all(pids.map(killTree));
  clearedFor = config;
}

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

/** Where Chrome keeps the user's sign-in for Google Ads. Chips may not read there, and left-over browsers are swept. */
export const adsProfileDir = () =>
  browserFolder(findChrome(), join(homedir(), ".cache", "chrome-devtools-mcp", "google-ads"));

export interface ProfileHolder {
  pid: number;
  /** An agent's browser, and not a window in which the user signs in. */
  isRemoteControlled: boolean;
}

/** The browser that has the profile open; null without one, and on Windows. */
export async function holderOfProfile(profile = adsProfileDir()): Promise<ProfileHolder | null> {
  // A link that ends in the browser's process id, and stays behind when that is killed.
  const lock = await readlink(join(profile, "SingletonLock")).catch(() => "");
  const pid = Number(/-(\d+)$/.exec(lock)?.[1] ?? 0);
  if (pid <= 1) return null;
  const { code, stdout } = await runProcess("ps", ["-ww", "-o", "command=", "-p", String(pid)]);
  // The id may belong to somebody else by now.
  if (code !== 0 || !stdout.includes(profile)) return null;
  return { pid, isRemoteControlled: stdout.includes("--remote-debugging-") };
}

/** Ends the browser of the profile as Ctrl+C would: any harder, and it loses the cookies of a fresh sign-in. */
export async function closeHolder({ pid }: ProfileHolder): Promise<void> {
  signal(pid, "SIGINT");
  for (const deadline = Date.now() + CLOSING_LIMIT_MS; Date.now() < deadline; await wait(POLL_MS)) {
    if ((await holderOfProfile())?.pid !== pid) return;
  }
  signal(pid, "SIGKILL");
}

/** Names the browser of an agent, and tells the agents that have it from all others. */
export const getBrowserConfigPath = () => join(getAdsDir(), "browser-mcp.json");

/** The data directory whose agents of an earlier server have been ended. */
let clearedFor = "";

/** A server that was killed leaves its agent at work. It ends before this one lets anybody else use the browser. */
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

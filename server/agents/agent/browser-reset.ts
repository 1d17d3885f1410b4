import { rm } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { entryExists } from "../../lib/file-there.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { type ProcessResult, runProcess } from "../../lib/process/run-process.js";
import { wait } from "../../lib/wait.js";
import { signal } from "../terminal/process-tree.js";

export interface BrowserCleanupOptions {
  platform?: NodeJS.Platform;
  /** Runs a program and returns how it ended. */
  exec?: (program: string, args: string[]) => Promise<ProcessResult>;
  /** Receives warnings. */
  log?: (message: string) => void;
}

export interface ResetReport {
  /** The number of browser processes that were found. They still run after a dry run, or if killing them failed. */
  killed: number;
  locksRemoved: number;
  profileExists: boolean;
  warnings: string[];
  dryRun: boolean;
}

const PROFILE = "chrome-devtools-mcp/chrome-profile";
const LOCKS = ["SingletonLock", "SingletonCookie", "SingletonSocket"];
const AFTER_KILL_MS = 500;
const KILL_GRACE_MS = 400;
const MAX_LEVELS = 30;
const MAX_LISTING_BYTES = 10_000_000;

const runQuietly = (program: string, args: string[]) =>
  runProcess(program, args, { maxBytes: MAX_LISTING_BYTES });
const warn = (message: string) => logWarning("chrome-cleanup", message);

let hasWarnedOnWindows = false;

function isAvailable({ platform = process.platform, log = warn }: BrowserCleanupOptions): boolean {
  if (platform !== "win32") return true;
  if (!hasWarnedOnWindows) log("not available on Windows");
  hasWarnedOnWindows = true;
  return false;
}

/**
 * Kills every browser that uses the profile shared by all agents, except on Windows. Then removes the profile's locks,
 * because no other browser could start with them.
 */
export async function resetChromeDevtoolsMcp(
  options: BrowserCleanupOptions & { dryRun?: boolean } = {},
): Promise<ResetReport> {
  const { exec = runQuietly, dryRun = false } = options;
  const warnings: string[] = [];
  const killed = isAvailable(options) ? await killProfileBrowsers(exec, dryRun, warnings) : 0;

  const profile = join(homedir(), ".cache", PROFILE);
  const profileExists = await entryExists(profile);
  let locksRemoved = 0;
  for (const lock of LOCKS) {
    const path = join(profile, lock);
    // Don't follow the locks when checking for them, because they are links that lead nowhere once their browser is
    // gone.
    if ((await entryExists(path)) && (dryRun || (await remove(path)))) locksRemoved++;
  }
  return { killed, locksRemoved, profileExists, warnings, dryRun };
}

async function killProfileBrowsers(
  exec: NonNullable<BrowserCleanupOptions["exec"]>,
  dryRun: boolean,
  warnings: string[],
): Promise<number> {
  let found = 0;
  try {
    const { code, stdout } = await exec("pgrep", ["-f", PROFILE]);
    found = code === 0 ? stdout.split("\n").filter(Boolean).length : 0;
    if (found === 0 || dryRun) return found;
    const { code: outcome, stderr } = await exec("pkill", ["-9", "-f", PROFILE]);
    // Exit code 1 means that no process was left to kill.
    const isMissing = outcome === -1 && stderr.includes("ENOENT");
    if (outcome !== 0 && outcome !== 1 && !isMissing) {
      warnings.push(`pkill returned non-zero: ${stderr.trim() || `exit code ${outcome}`}`);
    }
    await wait(AFTER_KILL_MS);
  } catch (error) {
    warnings.push(`process scan failed: ${errorMessage(error)}`);
  }
  return found;
}

interface ProcessEntry {
  parent: number;
  command: string;
}

/**
 * Kills the browsers whose agent is gone. Spares those of running agents, even if the agent was started outside of
 * Plenara. Returns how many were killed.
 */
export async function killOrphanedChromeProcesses(
  livePids: readonly number[],
  options: BrowserCleanupOptions = {},
): Promise<number> {
  const { exec = runQuietly, log = warn } = options;
  if (!isAvailable(options)) return 0;
  try {
    const { code, stdout } = await exec("ps", ["-axww", "-o", "pid=,ppid=,command="]);
    if (code !== 0) return 0;
    const processes = parseProcesses(stdout);
    const live = new Set(livePids);
    const orphans = [...processes]
      .filter(([pid, { command }]) => isDevtoolsBrowser(command) && isOrphan(pid, processes, live))
      .map(([pid]) => pid);
    if (orphans.length === 0) return 0;
    for (const pid of orphans) signal(pid, "SIGTERM");
    await wait(KILL_GRACE_MS);
    for (const pid of orphans) signal(pid, "SIGKILL");
    return orphans.length;
  } catch (error) {
    log(`could not look for browsers without an agent: ${errorMessage(error)}`);
    return 0;
  }
}

function parseProcesses(listing: string): Map<number, ProcessEntry> {
  const processes = new Map<number, ProcessEntry>();
  for (const line of listing.split("\n")) {
    const [, pid, parent, command] = /^\s*(\d+)\s+(\d+)\s+(.+?)\s*$/.exec(line) ?? [];
    if (command) processes.set(Number(pid), { parent: Number(parent), command });
  }
  return processes;
}

function isDevtoolsBrowser(command: string): boolean {
  return (
    /--user-data-dir=\S*chrome-devtools-mcp/i.test(command) || /chrome-devtools-mcp-[A-Za-z0-9]/.test(command)
  );
}

/** Matches a user's service manager. On some systems it adopts orphaned processes, on others process 1 does. */
const SERVICE_MANAGER = /^\S*systemd\s+--user\b/;

/**
 * Checks whether a browser's agent is gone. Follows the browser's parent processes past the devtools server. For an
 * orphan, they end at process 1 or the service manager, otherwise at an agent.
 */
function isOrphan(
  pid: number,
  processes: ReadonlyMap<number, ProcessEntry>,
  live: ReadonlySet<number>,
): boolean {
  let { parent } = processes.get(pid) ?? { parent: 0 };
  for (let level = 0; level < MAX_LEVELS; level++) {
    if (live.has(parent)) return false;
    if (parent === 1) return true;
    const starter = processes.get(parent);
    // Spare the browser if its starter isn't in the list. It may belong to another user, or have just ended.
    if (!starter) return false;
    if (!starter.command.includes("chrome-devtools-mcp")) return SERVICE_MANAGER.test(starter.command);
    parent = starter.parent;
  }
  return true;
}

async function remove(path: string): Promise<boolean> {
  return rm(path).then(
    () => true,
    () => false,
  );
}

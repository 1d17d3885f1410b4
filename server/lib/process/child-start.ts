import type { ChildProcess } from "node:child_process";
import { type SpawnForm, windowsShimSpawn } from "./windows-shim.js";

/** Command scripts can't be started directly on Windows; elsewhere a program is started as it is named. */
export function spawnForm(command: string, args: readonly string[], platform: NodeJS.Platform): SpawnForm {
  return platform === "win32" ? windowsShimSpawn(command, args) : { command, args: [...args] };
}

/** Settles once a child has ended, or could not be started at all. */
export function whenEnded(child: ChildProcess): Promise<void> {
  return new Promise((resolve) => {
    child.once("error", () => resolve());
    child.once("exit", () => resolve());
  });
}

/**
 * Ends the process group that a child leads, so also what it started there. False where there is none: then the
 * child alone is left to end, through its own handle, since its id may already belong to another process.
 */
export function killGroup(
  leader: number | undefined,
  platform: NodeJS.Platform,
  signal: NodeJS.Signals = "SIGKILL",
): boolean {
  if (platform === "win32" || !leader) return false;
  try {
    return process.kill(-leader, signal);
  } catch {
    return false;
  }
}

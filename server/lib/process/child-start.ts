import { type SpawnForm, windowsShimSpawn } from "./windows-shim.js";

/** Command scripts can't be started directly on Windows; elsewhere a program is started as it is named. */
export function spawnForm(command: string, args: readonly string[], platform: NodeJS.Platform): SpawnForm {
  return platform === "win32" ? windowsShimSpawn(command, args) : { command, args: [...args] };
}

/** Ends a child and, where it leads a process group of its own, whatever it started there. */
export function killGroup(pid: number | undefined, platform: NodeJS.Platform): void {
  if (pid === undefined) return;
  for (const target of platform === "win32" ? [pid] : [-pid, pid]) {
    try {
      process.kill(target, "SIGKILL");
      return;
    } catch {
      // No such group, or none that may be ended: the child alone is left to try.
    }
  }
}

import type { ChildProcess } from "node:child_process";
import { type FindOptions, findAgentOnPath } from "./find-program.js";
import { type SpawnForm, windowsShimSpawn } from "./windows-shim.js";

/**
 * Elsewhere a program is started as it is named. On Windows command scripts can't be started directly, and a plain name
 * would be looked for in the working folder first: a repository could bring its own `git.exe`.
 */
export function spawnForm(
  command: string,
  args: readonly string[],
  platform: NodeJS.Platform,
  env: NodeJS.ProcessEnv = process.env,
  options: FindOptions = {},
): SpawnForm {
  if (platform !== "win32") return { command, args: [...args] };
  // A copy of the environment has lost that the case of its names doesn't matter.
  const path = Object.entries(env).find(([name]) => name.toUpperCase() === "PATH")?.[1];
  const search = { path, ...options, platform };
  const program = /[\\/]/.test(command) ? command : findAgentOnPath(command, search);
  if (!program) throw new Error(`spawn ${command} ENOENT`);
  return windowsShimSpawn(program, args, search);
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

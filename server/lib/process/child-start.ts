import type { ChildProcess } from "node:child_process";
import { type FindOptions, findAgentOnPath } from "./find-program.js";
import { type SpawnForm, windowsShimSpawn } from "./windows-shim.js";

/**
 * Returns the command with which to start a program. On Windows, finds the program's file first. Otherwise Windows
 * would search the working folder first, where a repository could have its own `git.exe`. Command scripts can't be
 * started directly there either.
 */
export function spawnForm(
  command: string,
  args: readonly string[],
  platform: NodeJS.Platform,
  env: NodeJS.ProcessEnv = process.env,
  options: FindOptions = {},
): SpawnForm {
  if (platform !== "win32") return { command, args: [...args] };
  // Search for PATH in any case. Windows ignores the case of variables, but a copy of the environment doesn't.
  const path = Object.entries(env).find(([name]) => name.toUpperCase() === "PATH")?.[1];
  const search = { path, ...options, platform };
  const program = /[\\/]/.test(command) ? command : findAgentOnPath(command, search);
  if (!program) throw new Error(`spawn ${command} ENOENT`);
  return windowsShimSpawn(program, args, search);
}

/** Resolves when a child has ended or could not be started. */
export function whenEnded(child: ChildProcess): Promise<void> {
  return new Promise((resolve) => {
    child.once("error", () => resolve());
    child.once("exit", () => resolve());
  });
}

/**
 * Kills the process group that a child leads, which includes what the child started. False if there is no such group.
 * The caller must then end the child through its own handle, because its id may already belong to another process.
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

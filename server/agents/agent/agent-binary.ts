import { homedir } from "node:os";
import { delimiter, dirname } from "node:path";
import { type FindOptions, findAgentOnPath } from "../../lib/process/find-program.js";
import { runProcess } from "../../lib/process/run-process.js";
import { type SpawnForm, windowsShimSpawn } from "../../lib/process/windows-shim.js";
import { getOwnCommandDir } from "../../store/paths.js";

export { findAgentOnPath } from "../../lib/process/find-program.js";

const LOOKUP_LIMIT_MS = 3_000;

export function findClaudeOnPath(options: FindOptions = {}): string | null {
  return findAgentOnPath("claude", options);
}

/** The cached path of the agent. Undefined before the first search, null if nothing was found. */
let knownClaude: string | null | undefined;

export function claudeBinSync(): string | null {
  if (knownClaude === undefined) knownClaude = findClaudeOnPath();
  return knownClaude;
}

/** Call this after an installation, so that the next start searches again. */
export function resetClaudeBinCache(): void {
  knownClaude = undefined;
}

/**
 * Searches for the agent again, without the cache. If it isn't in a known folder, also asks the operating system. Null
 * if it isn't installed.
 */
export async function resolveClaudeBinary(): Promise<string | null> {
  const found = findClaudeOnPath();
  if (found) return found;
  const [program, args] =
    process.platform === "win32"
      ? ["where", ["claude"]]
      : // Use a shell, because `command` is built into it. This is safe, because the text here is constant.
        ["/bin/sh", ["-c", "command -v claude"]];
  const { code, stdout } = await runProcess(program, args, { timeoutMs: LOOKUP_LIMIT_MS });
  if (code !== 0) return null;
  return (
    stdout
      .split("\n")
      .map((line) => line.trim())
      .find(Boolean) ?? null
  );
}

/** Returns the folder for an agent whose work belongs to no project. */
export function noProjectCwd(): string {
  return homedir();
}

/**
 * Returns how to start the agent. Except on Windows it's started by its name, so that the process list looks as if a
 * user had started it. The environment must then come from `withAgentFolder`, otherwise the name may not be found.
 */
export function buildClaudeSpawn(
  agentPath: string | null,
  args: readonly string[],
  platform: NodeJS.Platform = process.platform,
  options: FindOptions = {},
): SpawnForm {
  if (platform !== "win32") return { command: "claude", args: [...args] };
  return windowsShimSpawn(agentPath ?? "claude", args, options);
}

/**
 * Returns an environment in which the agent at `agentPath` can be started by its name. If the server was started from
 * the desktop, its search path often lacks the folders that installers use.
 */
export function withAgentFolder(
  env: NodeJS.ProcessEnv,
  agentPath: string | null = claudeBinSync(),
): NodeJS.ProcessEnv {
  return agentPath === null ? env : withLastFolder(env, dirname(agentPath));
}

/** Returns an environment in which the command `plenara` can be called by its name. */
export function withOwnCommand(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return withLastFolder(env, getOwnCommandDir());
}

/** Adds the folder to the end of the search path, so that it hides no other programs. */
function withLastFolder(env: NodeJS.ProcessEnv, folder: string): NodeJS.ProcessEnv {
  if (process.platform === "win32") return env;
  const folders = (env.PATH ?? "").split(delimiter).filter(Boolean);
  return folders.includes(folder) ? env : { ...env, PATH: [...folders, folder].join(delimiter) };
}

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

/** What the last lookup found; undefined before the first one. That nothing was there is remembered too. */
let knownClaude: string | null | undefined;

export function claudeBinSync(): string | null {
  if (knownClaude === undefined) knownClaude = findClaudeOnPath();
  return knownClaude;
}

/** After an installation: the next start looks again. */
export function resetClaudeBinCache(): void {
  knownClaude = undefined;
}

/** Looks anew, and asks the system's own lookup as well before it says that there is no agent. */
export async function resolveClaudeBinary(): Promise<string | null> {
  const found = findClaudeOnPath();
  if (found) return found;
  const [program, args] =
    process.platform === "win32"
      ? ["where", ["claude"]]
      : // The words are constant; only the shell knows its own search path.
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

/** Where the agent runs when the work belongs to no project. */
export function noProjectCwd(): string {
  return homedir();
}

/**
 * How the agent is started. Off Windows by its name, so that the process list reads as if a person had started
 * it; the environment must then come from `withAgentFolder`.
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
 * The environment in which an agent that was found at `agentPath` can be started by its name. Installers put
 * agents where the search path of a server that was started from a desktop does not lead.
 */
export function withAgentFolder(
  env: NodeJS.ProcessEnv,
  agentPath: string | null = claudeBinSync(),
): NodeJS.ProcessEnv {
  return agentPath === null ? env : withLastFolder(env, dirname(agentPath));
}

/** The environment in which this program itself can be called by its name. */
export function withOwnCommand(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return withLastFolder(env, getOwnCommandDir());
}

/** Last, so that it takes no other program's place. */
function withLastFolder(env: NodeJS.ProcessEnv, folder: string): NodeJS.ProcessEnv {
  if (process.platform === "win32") return env;
  const folders = (env.PATH ?? "").split(delimiter).filter(Boolean);
  return folders.includes(folder) ? env : { ...env, PATH: [...folders, folder].join(delimiter) };
}

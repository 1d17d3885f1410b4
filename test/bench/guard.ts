import { spawnSync } from "node:child_process";
import { realpathSync } from "node:fs";
import { userInfo } from "node:os";
import { delimiter, join, resolve } from "node:path";

const STAND_IN_AGENTS = resolve(import.meta.dirname, "../stand-ins");

type Environment = Readonly<Record<string, string | undefined>>;

/**
 * Throws if the program could write into a real home folder or start a real agent. That agent would work on real
 * accounts and cost real money.
 */
export function assertIsolated(env: Environment): void {
  const home = env.HOME;
  if (!home || realPath(home) === realPath(userInfo().homedir)) {
    throw new Error(`Tests refuse to run with the real home folder (${home ?? "HOME is not set"}).`);
  }
  // The program also searches these folders if `PATH` has no agent.
  const extra = ["/opt/homebrew/bin", "/usr/local/bin", join(home, ".local/bin")];
  refuseForeignAgents([...(env.PATH ?? "").split(delimiter), ...extra]);
}

/**
 * Throws if a login shell would find a real agent. Terminals open login shells, where the system's profile sets `PATH`
 * again.
 */
export function assertIsolatedLoginShell(env: Environment): void {
  const shell = env.SHELL ?? "/bin/sh";
  const answer = spawnSync(shell, ["-lc", 'printf "\\n%s" "$PATH"'], {
    env: { ...env },
    encoding: "utf8",
    timeout: 10_000,
  });
  const searchPath = answer.stdout?.split("\n").at(-1);
  if (answer.status !== 0 || !searchPath) {
    throw new Error(`Tests refuse to run: the search path of a login shell (${shell}) is unknown.`);
  }
  refuseForeignAgents(searchPath.split(delimiter));
}

function refuseForeignAgents(folders: readonly string[]): void {
  for (const folder of new Set(folders)) {
    if (!folder) continue;
    const found = realPath(join(folder, "claude"));
    if (found && !found.startsWith(`${STAND_IN_AGENTS}/`)) {
      throw new Error(
        `Tests refuse to run: ${join(folder, "claude")} is a real agent, and the program could start it. ` +
          "Run them as a user, or in a container, that does not have it.",
      );
    }
  }
}

/** Undefined if nothing exists at that path. */
function realPath(path: string): string | undefined {
  try {
    return realpathSync(path);
  } catch {
    return undefined;
  }
}

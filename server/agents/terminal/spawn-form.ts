import { type SpawnForm, windowsShimSpawn } from "../../lib/process/windows-shim.js";
import { assertFolderTrusted, expectNoAnswers } from "../../store/trust/folder-trust.js";
import {
  buildClaudeSpawn,
  claudeBinSync,
  findAgentOnPath,
  withAgentFolder,
  withOwnCommand,
} from "../agent/agent-binary.js";
import { AGENTS } from "../agent/agent-registry.js";
import { filterTerminalEnv } from "./terminal-env.js";

export interface TerminalSpawnOptions {
  cwd?: string;
  /** The whole environment. Defaults to that of this process. */
  env?: NodeJS.ProcessEnv;
  /**
   * Whether to run the program in its own tmux server, so that it outlives this process. Ignored if tmux isn't
   * installed.
   */
  useTmux?: boolean;
  /** Additional tmux commands for the new server. */
  tmuxSetup?: readonly (readonly string[])[];
  /** Whether the arguments are already quoted for the Windows command line. */
  windowsVerbatimArguments?: boolean;
  /**
   * Whether the caller has just scanned the folder for this start. Only what has changed since is then checked again.
   */
  folderScanned?: boolean;
  /**
   * Whether the agent works for no card. Its activity is then never reported to one, even if cards have left hooks in
   * its folder.
   */
  withoutCard?: boolean;
  /** The id of the card that the agent works for. */
  card?: string;
}

/** What to start in the pseudo-terminal or in tmux. */
export interface ResolvedStart extends SpawnForm {
  env: Record<string, string>;
}

const SKIP_PERMISSIONS = "--dangerously-skip-permissions";

/** Throws if an agent's folder isn't trusted, because the agent would run what the folder's settings say. */
export async function assertMayStart(
  command: string,
  args: readonly string[],
  options: TerminalSpawnOptions,
): Promise<void> {
  const program = command.replaceAll("\\", "/").split("/").at(-1) ?? "";
  const name = program.replace(/\.(?:exe|cmd)$/i, "").toLowerCase();
  const agent = AGENTS.find(({ bin }) => bin === name);
  if (!options.cwd || !agent) return;
  await assertFolderTrusted(options.cwd, agent.trustScope, { fresh: !options.folderScanned });
  if (args.includes(SKIP_PERMISSIONS)) await expectNoAnswers(options.cwd);
}

export function resolveStart(
  command: string,
  args: readonly string[],
  options: TerminalSpawnOptions,
): ResolvedStart {
  const env = options.env ?? process.env;
  const verbatim = options.windowsVerbatimArguments;
  if (command === "claude") {
    const found = withOwnCommand(withAgentFolder(env));
    return { ...buildClaudeSpawn(claudeBinSync(), args), env: filterTerminalEnv(found) };
  }
  const found = /[/\\]/.test(command) ? null : findAgentOnPath(command, { path: env.PATH });
  const form =
    found && process.platform === "win32"
      ? windowsShimSpawn(found, args)
      : { command: found ?? command, args: [...args] };
  return {
    ...form,
    windowsVerbatimArguments: verbatim ?? form.windowsVerbatimArguments,
    env: filterTerminalEnv(withOwnCommand(env)),
  };
}

import { homedir } from "node:os";
import { findAgentOnPath } from "../../../lib/process/find-program.js";
import { wingetCommand } from "../dependencies/install-commands.js";
import { findGitBash } from "./git-bash.js";

export interface SetupTools {
  platform?: NodeJS.Platform;
  gitBash?: string | null;
  jq?: boolean;
  home?: string;
  env?: NodeJS.ProcessEnv;
}

export type SetupCommand = { command: string; args: string[]; env: NodeJS.ProcessEnv } | { error: string };

/**
 * Returns the command that sets up the harness. On Windows, returns an error if bash or jq is missing, because the
 * harness's scripts need both.
 */
export function harnessSetupCommand(script: string, tools: SetupTools = {}): SetupCommand {
  const { platform = process.platform, env = process.env } = tools;
  const args = [script, "--profile", "team"];
  // The setup must not ask questions, because nobody would answer.
  const unattended = { ...env, CI: "1" };
  if (platform !== "win32") return { command: "bash", args, env: unattended };
  const { gitBash = findGitBash({ env }), jq = findAgentOnPath("jq", { platform }) !== null } = tools;
  if (!gitBash) {
    return { error: "Git for Windows is required for the team harness. Install it, then restart Plenara." };
  }
  if (!jq) {
    const remedy = wingetCommand("jqlang.jq").display;
    return { error: `jq is required for the team harness. Run \`${remedy}\`, then restart Plenara.` };
  }
  const home = tools.home ?? homedir();
  return { command: gitBash, args, env: { ...unattended, HOME: home, MSYS: "winsymlinks:native" } };
}

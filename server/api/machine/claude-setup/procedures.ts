/*
 * Reports whether the agent is installed and signed in, and runs its installer or its sign-in in a
 * terminal. Both steps use the same terminal id, so starting one replaces the other, and the
 * liveness check and the stop apply to whichever was started last.
 */
import { findClaudeOnPath, noProjectCwd, resetClaudeBinCache } from "../../../agents/agent/agent-binary.js";
import { CLAUDE_SETUP_TERMINAL_ID } from "../../../agents/terminal/terminal-manager.js";
import type { SpawnForm } from "../../../lib/process/windows-shim.js";
import { RpcError } from "../../../lib/rpc-error.js";
import type { ServerContext } from "../../context.js";
import { claudeInstallCommand, claudeLoginCommand } from "./commands.js";
import { type ClaudeSetupStatus, claudeSetupStatus } from "./status.js";

type Context = Pick<ServerContext, "terminalManager">;

export async function setupStatus(): Promise<ClaudeSetupStatus> {
  // Search for the agent again. Otherwise later starts wouldn't find one that was just installed.
  resetClaudeBinCache();
  return claudeSetupStatus();
}

export function isSetupAlive({ terminalManager }: Context) {
  return { alive: terminalManager.isAlive(CLAUDE_SETUP_TERMINAL_ID) };
}

/** Runs the installer or the agent's sign-in in the terminal for the setup. Ends what was running there. */
export async function startSetup({ terminalManager }: Context, { step }: { step: "install" | "login" }) {
  const { command, args, windowsVerbatimArguments } = commandFor(step);
  const options = { cwd: noProjectCwd(), windowsVerbatimArguments };
  await terminalManager.spawn(CLAUDE_SETUP_TERMINAL_ID, command, args, options);
  return { terminalId: CLAUDE_SETUP_TERMINAL_ID };
}

/**
 * Runs before the spawn, so a sign-in that is refused for lack of an agent leaves the terminal as
 * it was.
 */
function commandFor(step: "install" | "login"): SpawnForm {
  if (step === "install") return claudeInstallCommand(process.platform);
  const claude = findClaudeOnPath();
  if (!claude) throw new RpcError("PRECONDITION_FAILED", "Install Claude Code first.");
  return claudeLoginCommand(claude, process.platform);
}

export async function stopSetup({ terminalManager }: Context) {
  // End the process before removing its saved output, because a running one could still produce
  // more. Both calls also have to succeed when nothing runs, since the setup may be stopped twice.
  await terminalManager.kill(CLAUDE_SETUP_TERMINAL_ID);
  await terminalManager.cleanBufferFromDisk(CLAUDE_SETUP_TERMINAL_ID);
  return { ok: true };
}

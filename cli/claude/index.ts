/*
 * Runs the claude command with its default dependencies and leaves the result as the exit code.
 */
import { runClaudeCommand } from "./run-claude-command.js";
import { defaultRunDeps } from "./run-deps.js";

export async function openClaude(args: string[]): Promise<void> {
  process.exitCode = await runClaudeCommand(args, defaultRunDeps());
}

import { defaultRunDeps } from "./run-deps.js";
import { runClaudeCommand } from "./run-claude-command.js";

export async function openClaude(args: string[]): Promise<void> {
  process.exitCode = await runClaudeCommand(args, defaultRunDeps());
}

import { homedir } from "node:os";
import { join } from "node:path";

/** Returns the folder with the agent's conversations, settings, commands and skills. */
export function claudeConfigDir(): string {
  return process.env.CLAUDE_CONFIG_DIR || join(homedir(), ".claude");
}

import { homedir } from "node:os";
import { join } from "node:path";

/** The agent's own folder: its conversations, settings, commands and skills. */
export function claudeConfigDir(): string {
  return process.env.CLAUDE_CONFIG_DIR || join(homedir(), ".claude");
}

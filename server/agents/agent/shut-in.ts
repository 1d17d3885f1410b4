import { ensureMode } from "../../lib/atomic-write.js";
import { ensureDir } from "../../store/json-file.js";
import { getShutInDir } from "../../store/paths.js";

/** An agent that only answers needs no tool, and a text from outside must not talk it into using one. */
export const SHUT_IN_FLAGS: readonly string[] = [
  "--tools",
  "",
  "--strict-mcp-config",
  "--disable-slash-commands",
];

/** The same for one that writes with the skills in its folder. */
export const SKILLS_ONLY_FLAGS: readonly string[] = [
  "--tools",
  "Skill",
  "--allowedTools",
  "Skill",
  "--strict-mcp-config",
];

/**
 * An empty folder that nobody else can write to, so that no settings or hooks of a stranger run with the agent. It is
 * one and the same for all runs, since the agent remembers each folder that it ran in.
 */
export async function shutInFolder(): Promise<string> {
  const folder = getShutInDir();
  await ensureDir(folder);
  await ensureMode(folder, 0o700);
  return folder;
}

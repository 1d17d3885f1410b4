import { ensureMode } from "../../lib/atomic-write.js";
import { ensureDir } from "../../store/json-file.js";
import { getShutInDir } from "../../store/paths.js";

/** What a run without a terminal may use. */
export interface RunTools {
  tools?: readonly string[];
  /** The user's own servers are there, too. */
  usersServers?: boolean;
  /** It may use the skills in its folder. */
  appSkills?: boolean;
}

/**
 * Leaves an agent nothing but the named tools: a text from outside must not talk it into using others, whatever the
 * user's settings allow without a question.
 */
export function shutInFlags({
  tools = [],
  usersServers = false,
  appSkills = false,
}: RunTools = {}): string[] {
  const allowed = appSkills ? [...tools, "Skill"] : tools;
  const builtIn = allowed.filter((tool) => !tool.startsWith("mcp__")).map((tool) => tool.split("(", 1)[0]);
  return [
    ...["--tools", [...new Set(builtIn)].join(",")],
    ...(allowed.length > 0 ? ["--allowedTools", allowed.join(",")] : []),
    ...(usersServers ? [] : ["--strict-mcp-config"]),
    ...(appSkills ? [] : ["--disable-slash-commands"]),
  ];
}

/** An agent that only answers needs no tool. */
export const SHUT_IN_FLAGS: readonly string[] = shutInFlags();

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

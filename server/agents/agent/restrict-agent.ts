import { ensureMode } from "../../lib/atomic-write.js";
import { ensureDir } from "../../store/json-file.js";
import { getShutInDir } from "../../store/paths.js";

/** What a run without a terminal can use. */
export interface RunTools {
  tools?: readonly string[];
  /** Whether the agent also gets the user's own MCP servers. */
  usersServers?: boolean;
  /** Whether the agent can use the skills in its working folder. */
  appSkills?: boolean;
}

/**
 * Returns the flags that leave an agent only the named tools. Otherwise a text from outside could make it use any tool
 * that the user's settings allow without asking.
 */
export function toolFlags({ tools = [], usersServers = false, appSkills = false }: RunTools = {}): string[] {
  const allowed = appSkills ? [...tools, "Skill"] : tools;
  const builtIn = allowed.filter((tool) => !tool.startsWith("mcp__")).map((tool) => tool.split("(", 1)[0]);
  return [
    ...["--tools", [...new Set(builtIn)].join(",")],
    ...(allowed.length > 0 ? ["--allowedTools", allowed.join(",")] : []),
    ...(usersServers ? [] : ["--strict-mcp-config"]),
    ...(appSkills ? [] : ["--disable-slash-commands"]),
  ];
}

/** The flags for an agent that only answers and needs no tools. */
export const NO_TOOLS_FLAGS: readonly string[] = toolFlags();

/**
 * Returns an empty folder that nobody else can write to, so that the agent loads no stranger's settings or hooks. All
 * runs share it, because the agent remembers each folder that it ran in.
 */
export async function ensureEmptyFolder(): Promise<string> {
  const folder = getShutInDir();
  await ensureDir(folder);
  await ensureMode(folder, 0o700);
  return folder;
}

import { findClaudeOnPath, noProjectCwd } from "../../../agents/agent/agent-binary.js";
import { runClaude } from "../../../agents/agent/agent-run.js";
import { gitNew } from "../../../agents/git/run-git.js";
import { type FindOptions, findAgentOnPath } from "../../../lib/process/find-program.js";
import { runProcess } from "../../../lib/process/run-process.js";

/** Where to search for programs, instead of on this machine. Only tests set this. */
export type Search = Pick<FindOptions, "path" | "exists">;

const VERSION_LIMIT_MS = 5_000;

/** Returns how to start a program. Null if it doesn't exist. */
export async function findTool(
  name: string,
  platform: NodeJS.Platform,
  search: Search = {},
): Promise<string | null> {
  // Accept the agent even if it was installed outside of `PATH`, because sessions can start it all the same.
  if (platform !== "win32" && name === "claude" && findClaudeOnPath()) return name;
  return findAgentOnPath(name, { ...search, platform });
}

const VERSIONED = ["git", "node", "claude", "tmux"] as const;
export type ToolVersions = Partial<Record<(typeof VERSIONED)[number], string>>;

/** Returns what each tool says about its version. `tools` has the program to start for each name. */
export async function askVersions(tools: ReadonlyMap<string, string | null>): Promise<ToolVersions> {
  const versions: ToolVersions = {};
  await Promise.all(
    VERSIONED.map(async (name) => {
      const program = tools.get(name);
      const line = program && (await versionLine(name, program).catch(() => undefined));
      if (line) versions[name] = line;
    }),
  );
  return versions;
}

async function versionLine(name: string, program: string): Promise<string | undefined> {
  const timeoutMs = VERSION_LIMIT_MS;
  const run = () => {
    if (name === "git") return gitNew(["--version"], { timeoutMs });
    if (name === "claude") return runClaude(["--version"], { timeoutMs });
    const args = [name === "tmux" ? "-V" : "--version"];
    return runProcess(program, args, { timeoutMs, cwd: noProjectCwd() });
  };
  const { stdout } = await run();
  return stdout
    .split("\n")
    .map((line) => line.trim())
    .find(Boolean);
}

import { existsSync } from "node:fs";
import { isAbsolute, join } from "node:path";

interface WithBaseFolder {
  claudeBaseDir?: string;
}

/**
 * Returns a folder whose instructions and settings every session gets in addition to those of its working folder. The
 * project's choice wins over the global one. Undefined if neither is set.
 */
export function claudeBaseDirOf(project: WithBaseFolder, config: WithBaseFolder): string | undefined {
  return project.claudeBaseDir || config.claudeBaseDir || undefined;
}

export interface BaseFolderStart {
  args: string[];
  env: Record<string, string>;
}

/**
 * Returns how to pass the folder from `claudeBaseDirOf` to the agent. If it isn't a valid folder, the session starts
 * without it.
 */
export function claudeBaseDirArgs(folder: string | undefined): BaseFolderStart {
  if (!folder || !isAbsolute(folder) || folder.split(/[/\\]/).includes("..") || !existsSync(folder)) {
    return { args: [], env: {} };
  }
  const settings = join(folder, ".claude", "settings.json");
  return {
    args: ["--add-dir", folder, ...(existsSync(settings) ? ["--settings", settings] : [])],
    env: { CLAUDE_CODE_ADDITIONAL_DIRECTORIES_CLAUDE_MD: "1" },
  };
}

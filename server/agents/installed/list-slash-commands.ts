import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { claudeConfigDir } from "../../lib/claude-config-dir.js";
import { frontMatterFields } from "./front-matter.js";
import { installedNames } from "./installed-names.js";
import { installedPlugins } from "./plugins.js";

export interface SlashCommandEntry {
  name: string;
  source: "user" | "project" | "plugin";
  plugin?: string;
  description?: string;
}

type Origin = Pick<SlashCommandEntry, "source" | "plugin">;

/**
 * Returns the agent's slash commands in a repository. If several have the same name, the project's command counts, then
 * the user's, then a plugin's.
 */
export async function listSlashCommands(repoPath?: string | null): Promise<SlashCommandEntry[]> {
  const plugins = await installedPlugins();
  const lists = await Promise.all([
    ...plugins.map(({ name, folder }) =>
      commandsIn(join(folder, "commands"), { source: "plugin", plugin: name }),
    ),
    commandsIn(join(claudeConfigDir(), "commands"), { source: "user" }),
    ...(repoPath ? [commandsIn(join(repoPath, ".claude", "commands"), { source: "project" })] : []),
  ]);
  const byName = new Map(lists.flat().map((command) => [command.name, command]));
  return [...byName.values()].sort((a, b) => a.name.localeCompare(b.name));
}

async function commandsIn(folder: string, origin: Origin): Promise<SlashCommandEntry[]> {
  const files = (await installedNames(folder, origin)).filter((name) => name.endsWith(".md"));
  return Promise.all(
    files.map(async (file) => {
      const text = await readFile(join(folder, file), "utf8").catch(() => "");
      const description = frontMatterFields(text).find(([key, value]) => key === "description" && value)?.[1];
      return { name: file.slice(0, -".md".length), ...origin, ...(description && { description }) };
    }),
  );
}

import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { claudeConfigDir } from "../../lib/claude-config-dir.js";
import { getBundledSkillsDir } from "../../store/paths.js";
import { frontMatterFields } from "./front-matter.js";
import { installedNames } from "./installed-names.js";
import { installedPlugins } from "./plugins.js";

export interface AgentSkillEntry {
  /** The name of the skill's folder. A plugin's skill has the plugin's name in front: "plugin:skill". */
  id: string;
  name: string;
  source: "user" | "project" | "plugin" | "bundled";
  plugin?: string;
  description?: string;
}

type Origin = Pick<AgentSkillEntry, "source" | "plugin">;

const MAX_PARENTS = 64;

/** Returns the skills that an agent has in a folder. If two have the same id, the one closer to the folder counts. */
export async function listAgentSkills(folder?: string | null): Promise<AgentSkillEntry[]> {
  const plugins = await installedPlugins();
  const lists = await Promise.all([
    skillsIn(getBundledSkillsDir(), { source: "bundled" }),
    ...plugins.map((plugin) =>
      skillsIn(join(plugin.folder, "skills"), { source: "plugin", plugin: plugin.name }),
    ),
    skillsIn(join(claudeConfigDir(), "skills"), { source: "user" }),
    ...projectFolders(folder).map((current) =>
      skillsIn(join(current, ".claude", "skills"), { source: "project" }),
    ),
  ]);
  const byId = new Map(lists.flat().map((skill) => [skill.id, skill]));
  return [...byId.values()].sort((a, b) => a.name.localeCompare(b.name));
}

/**
 * Returns the folder and its parents, outermost first. Leaves out the home folder, because its skills are listed as the
 * user's.
 */
function projectFolders(folder: string | null | undefined): string[] {
  const folders: string[] = [];
  let current = folder ? resolve(folder) : null;
  while (current && folders.length < MAX_PARENTS) {
    folders.unshift(current);
    const parent = dirname(current);
    current = parent === current ? null : parent;
  }
  return folders.filter((other) => other !== homedir());
}

async function skillsIn(folder: string, origin: Origin): Promise<AgentSkillEntry[]> {
  const names = await installedNames(folder, origin);
  const skills = await Promise.all(names.map((name) => readSkill(folder, name, origin)));
  return skills.filter((skill) => skill !== null);
}

async function readSkill(folder: string, name: string, origin: Origin): Promise<AgentSkillEntry | null> {
  const text = await readFile(join(folder, name, "SKILL.md"), "utf8").catch(() => null);
  if (text === null) return null;
  const fields = new Map(frontMatterFields(text));
  const description = fields.get("description");
  return {
    id: origin.plugin ? `${origin.plugin}:${name}` : name,
    name: fields.get("name") || name,
    ...origin,
    ...(description && { description }),
  };
}

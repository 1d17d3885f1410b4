/*
 * Turns the agents, skills and commands of a `.claude` folder into trust entries, together with
 * the paths to watch. Agents and commands are searched at any depth for Markdown files, while a
 * skill is a direct child with a `SKILL.md` and perhaps a plugin manifest. Both routes end in
 * `readMarkdown`, which reports front matter rather than the text below it. A failure to list or
 * read becomes an entry of its own unless the path is simply absent.
 */
import { join } from "node:path";
import { entryExists } from "../../../lib/file-there.js";
import { errorMessage } from "../../../lib/log.js";
import { trustEntry } from "../entry.js";
import { FILES_AT_ONCE, mapInParallel } from "../map-in-parallel.js";
import type { FolderTrustEntry } from "../types.js";
import { watchAll } from "../watched-file.js";
import { AGENT_KEYS, SKILL_KEYS, WHEN_COMMAND_USED, WHEN_USED } from "./agent-rules.js";
import {
  type AgentFindings,
  isAbsent,
  joinFindings,
  readWatched,
  shownPath,
  unreadable,
} from "./findings.js";
import { readFrontMatter } from "./front-matter.js";
import { CHANGING_NOTE, digestListing } from "./listing-digest.js";
import { type PluginReader, pluginManifest } from "./plugin.js";
import { walkFolder } from "./walk-folder.js";

/**
 * Applies to the agents folder and the commands folder separately, and counts folders and other
 * files as well as Markdown.
 */
const MAX_NAMES = 2_048;

/** What a `.claude` folder can contain besides settings. */
export type AgentFolderName = "agents" | "skills" | "commands";
export const AGENT_FOLDERS: readonly AgentFolderName[] = ["agents", "skills", "commands"];

/**
 * Reads the agents, skills and commands of a `.claude` folder, because each can bring hooks, servers or permissions for
 * tools.
 */
export async function readAgentFolders(
  claudeFolder: string,
  base: string,
  readPlugin: PluginReader,
  names: readonly AgentFolderName[] = AGENT_FOLDERS,
): Promise<AgentFindings> {
  const parts = names.map((name) => {
    const folder = join(claudeFolder, name);
    if (name === "skills") return readSkills(folder, base, readPlugin);
    // Commands are judged by the same keys as skills; just the text about when they take effect
    // differs.
    const keys = name === "agents" ? AGENT_KEYS : SKILL_KEYS;
    return readMarkdownFolder(folder, base, keys, name === "agents" ? WHEN_USED : WHEN_COMMAND_USED);
  });
  return joinFindings(await Promise.all(parts));
}

async function readMarkdownFolder(
  folder: string,
  base: string,
  keys: readonly string[],
  when: string,
): Promise<AgentFindings> {
  // Taken before the walk, because `watchAll` runs last and needs a time that precedes all the
  // reading.
  const readSince = Date.now();
  // Starts with the folder itself, so that it is watched even when it is absent or empty.
  const folders = [folder];
  const files: string[] = [];
  const entries: FolderTrustEntry[] = [];
  const onUnlisted = (path: string, error: unknown) => {
    if (!isAbsent(error)) entries.push(unreadable(path, base, errorMessage(error)));
  };
  let names = 0;
  for await (const item of walkFolder(folder, { followLinks: true, onUnlisted })) {
    names += 1;
    // The 2,049th name ends the walk before it is stored. If 2,000 of the names before it were
    // Markdown files, those 2,000 are still read below, and the extra entry gives that number.
    if (names > MAX_NAMES) {
      entries.push(await tooManyFiles(folder, base, files.length, when));
      break;
    }
    if (item.kind === "folder") folders.push(item.path);
    else if (item.name.endsWith(".md")) files.push(item.path);
  }
  const read = await mapInParallel(files, FILES_AT_ONCE, (file) => readMarkdown(file, base, keys, when));
  return joinFindings([{ entries, watched: await watchAll(folders, readSince) }, ...read]);
}

async function tooManyFiles(
  folder: string,
  base: string,
  filesRead: number,
  when: string,
): Promise<FolderTrustEntry> {
  const source = shownPath(folder, base);
  // The text alone would stay the same when an unread file changes, so the digest of names, sizes
  // and times serves as the identity.
  const { digest, isComplete } = await digestListing(folder);
  const value =
    `${source} holds more than ${MAX_NAMES} files and folders. ` +
    `The scan read the first ${filesRead} files; Claude may load the rest.`;
  return trustEntry({
    group: "claude-settings",
    key: "(too many files)",
    value: isComplete ? value : `${value}\n\n${CHANGING_NOTE}`,
    source,
    when,
    identity: digest,
  });
}

async function readSkills(folder: string, base: string, readPlugin: PluginReader): Promise<AgentFindings> {
  const readSince = Date.now();
  const entries: FolderTrustEntry[] = [];
  const skills: string[] = [];
  const onUnlisted = (path: string, error: unknown) => {
    if (!isAbsent(error)) entries.push(unreadable(path, base, errorMessage(error)));
  };
  // Don't enter any folders. Only the direct entries are skills, and everything inside a skill's folder belongs to that
  // skill.
  for await (const item of walkFolder(folder, { enters: () => false, onUnlisted })) skills.push(item.path);
  // Plain files are in `skills` too. For a `README.md`, the path `README.md/SKILL.md` fails as
  // absent, so it yields no entry.
  const read = await mapInParallel(skills, FILES_AT_ONCE, async (skill) => {
    const about = await readMarkdown(join(skill, "SKILL.md"), base, SKILL_KEYS, WHEN_USED);
    const isPlugin = await entryExists(pluginManifest(skill));
    // A skill that is also a plugin keeps its own findings and gains those of the plugin.
    return isPlugin ? joinFindings([about, await readPlugin(skill, base)]) : about;
  });
  return joinFindings([{ entries, watched: await watchAll([folder, ...skills], readSince) }, ...read]);
}

function readMarkdown(
  file: string,
  base: string,
  keys: readonly string[],
  when: string,
): Promise<AgentFindings> {
  const source = shownPath(file, base);
  // One file can give several entries with the same source, one for each listed key that has a
  // value.
  return readWatched(file, base, (bytes) =>
    readFrontMatter(bytes.toString("utf8"), keys).map(({ key, text }) =>
      trustEntry({ group: "claude-settings", key, value: text, source, when }),
    ),
  );
}

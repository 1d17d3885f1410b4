import { realpath } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { entryExists } from "../../../lib/file-there.js";
import { isAppHookCommand } from "../../../lib/self-invocation.js";
import { distinctEntries, trustEntry } from "../entry.js";
import { createIndexLister, type IndexLister } from "../git-scan/list-index.js";
import { FILES_AT_ONCE, mapInParallel } from "../map-in-parallel.js";
import type { FolderTrustEntry } from "../types.js";
import { readMcpFile, readSettingsFile } from "./agent-settings.js";
import { AGENT_FOLDERS, readAgentFolders } from "./claude-folder.js";
import { readCursorFolder } from "./cursor-settings.js";
import { type AgentFindings, joinFindings, shownPath } from "./findings.js";
import { CHANGING_NOTE, uniqueMark } from "./listing-digest.js";
import { listNested, type NestedListing, type NestedLocation } from "./nested-folders.js";
import { readNestedRepositories } from "./nested-repositories.js";
import { createPluginReader, type PluginReader } from "./plugin.js";

const MAX_LOCATIONS = 2_048;

export interface AgentScanOptions {
  /** Recognises Plenara's own hook commands. */
  isAppHook?: (command: string) => boolean;
  /** The root of the checkout that contains the folder. Null outside a repository. */
  top?: string | null;
  /** The main checkout, if the folder is in a linked worktree. */
  mainCheckout?: string | null;
  /** Shared with the git part of the same scan, so that each index is read only once. */
  listIndex?: IndexLister;
}

export interface AgentPart extends AgentFindings {
  failed: boolean;
}

/**
 * Finds what the agent would load if it starts in the first folder: from this folder, from the other given ones, which
 * are above it, and from all folders below it. Throws only if git isn't installed.
 */
export async function scanAgentSettings(
  folders: readonly string[],
  base: string,
  options: AgentScanOptions = {},
): Promise<AgentPart> {
  const { isAppHook = isAppHookCommand, top = null, mainCheckout = null } = options;
  const listIndex = options.listIndex ?? createIndexLister(Number.POSITIVE_INFINITY);
  const home = await realpath(homedir()).catch(() => homedir());
  const readPlugin = createPluginReader();
  const [chain, main, nested] = await Promise.all([
    Promise.all(folders.map((folder) => readFolder(folder, base, folder === home, isAppHook, readPlugin))),
    mainCheckout && top ? readMainCheckout(mainCheckout, top, isAppHook, readPlugin) : [],
    listNested(folders[0] ?? base, base, top, listIndex).then((listing) =>
      readNested(
        listing,
        { base, top, listIndex },
        new Set([...folders, home].map(claudeFolderOf)),
        readPlugin,
      ),
    ),
  ]);
  const found = joinFindings([...chain, ...main, nested]);
  return { entries: distinctEntries(found.entries), watched: found.watched, failed: nested.failed };
}

const claudeFolderOf = (folder: string) => join(folder, ".claude");

/** Skips the home folder's own `.claude` and `.cursor`, because they are the user's and are loaded everywhere. */
async function readFolder(
  folder: string,
  base: string,
  isHome: boolean,
  isAppHook: (command: string) => boolean,
  readPlugin: PluginReader,
): Promise<AgentFindings> {
  const claude = claudeFolderOf(folder);
  const own = isHome
    ? []
    : [
        readSettingsFile(join(claude, "settings.json"), base, isAppHook),
        readSettingsFile(join(claude, "settings.local.json"), base, isAppHook),
      ];
  const folders = isHome ? [] : [readAgentFolders(claude, base, readPlugin), readCursorFolder(folder, base)];
  return joinFindings(await Promise.all([...own, readMcpFile(folder, base), ...folders]));
}

/**
 * Reads what the agent also loads in a linked worktree: the main checkout's local settings, and the folders that only
 * the main checkout has.
 */
async function readMainCheckout(
  mainCheckout: string,
  top: string,
  isAppHook: (command: string) => boolean,
  readPlugin: PluginReader,
): Promise<AgentFindings[]> {
  const claude = claudeFolderOf(mainCheckout);
  const isHere = await Promise.all(AGENT_FOLDERS.map((name) => entryExists(join(claudeFolderOf(top), name))));
  const lacking = AGENT_FOLDERS.filter((_, index) => !isHere[index]);
  const found = await Promise.all([
    readSettingsFile(join(claude, "settings.local.json"), mainCheckout, isAppHook),
    readAgentFolders(claude, mainCheckout, readPlugin, lacking),
  ]);
  return found.map((findings) => withNote(findings, "read from the main checkout"));
}

function withNote({ entries, watched }: AgentFindings, note: string): AgentFindings {
  // An entry's id doesn't include `when`, so an approval counts for every checkout.
  return {
    entries: entries.map((entry) => Object.freeze({ ...entry, when: `${entry.when}; ${note}` })),
    watched,
  };
}

async function readNested(
  listing: NestedListing,
  scope: { base: string; top: string | null; listIndex: IndexLister },
  alreadyRead: ReadonlySet<string>,
  readPlugin: PluginReader,
): Promise<AgentPart> {
  const { base } = scope;
  const claudeFolders = listing.claudeFolders.filter((location) => !alreadyRead.has(location.path));
  const found = await Promise.all([
    readLocations(claudeFolders, base, (location) =>
      readAgentFolders(location.path, location.base, readPlugin),
    ),
    readLocations(listing.plugins, base, (location) => readPlugin(location.path, location.base)),
    readNestedRepositories(listing.repositories, scope),
  ]);
  const isOver = claudeFolders.length > MAX_LOCATIONS || listing.plugins.length > MAX_LOCATIONS;
  const notes = [...listing.entries, ...tooManyFolders(listing, isOver)];
  return { ...joinFindings([...found.flat(), { entries: notes, watched: [] }]), failed: listing.failed };
}

function readLocations(
  locations: readonly NestedLocation[],
  base: string,
  read: (location: NestedLocation) => Promise<AgentFindings>,
): Promise<AgentFindings[]> {
  return mapInParallel(locations.slice(0, MAX_LOCATIONS), FILES_AT_ONCE, async (location) => {
    const findings = await read(location);
    if (location.worktree === null) return findings;
    return withNote(findings, `read from the worktree ${shownPath(location.worktree, base)}`);
  });
}

function tooManyFolders({ isWalkComplete, isCapped }: NestedListing, isOver: boolean): FolderTrustEntry[] {
  if (isWalkComplete && !isCapped && !isOver) return [];
  const about = {
    group: "claude-settings",
    key: "(too many folders)",
    source: ".",
    when: "Claude loads them when it works in those folders",
  } as const;
  if (!isWalkComplete) {
    const value =
      "The scan looked through the first 2048 folders below this one for .claude folders, skipping node_modules " +
      "and hidden folders. Folders past the first 2048 are not checked, and Claude may load skills, agents and " +
      "commands from them.";
    return [trustEntry({ ...about, value })];
  }
  const value =
    "The scan reads at most 2048 .claude folders, 2048 plugin folders and 2048 nested repositories below the " +
    "folder Claude starts in, and looks through at most 2048 folders of committed nested repositories that have " +
    "no .git. This one has more. Claude may load skills, agents and commands from the rest.";
  if (!isCapped) return [trustEntry({ ...about, value })];
  return [
    trustEntry({ ...about, value: `${value}\n\n${CHANGING_NOTE}`, identity: `${value}\n${uniqueMark()}` }),
  ];
}

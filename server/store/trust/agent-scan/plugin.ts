/*
 * Turns a plugin folder into a single trust entry whose identity depends on the plugin's files, so
 * that an approval lapses when one of them changes. The folder is listed first, up to a fixed
 * number of names. That listing then feeds the watched paths, the search for links that lead
 * outside and the content digest. The manifest and the notes on links become the text the user
 * sees, while the digest goes into the identity. A folder past the limit gets an entry with its
 * own key, and a digest of its listing joins the identity.
 */
import { readlink, realpath, stat } from "node:fs/promises";
import { join } from "node:path";
import { digestOf } from "../../../lib/digest.js";
import { errorMessage } from "../../../lib/log.js";
import { isInside } from "../../../lib/paths-inside.js";
import { trustEntry } from "../entry.js";
import { FILES_AT_ONCE, mapInParallel } from "../map-in-parallel.js";
import { MAX_FILE_BYTES, readRegularFile, sizeAndChange } from "../regular-file.js";
import { watchAll } from "../watched-file.js";
import { type AgentFindings, shownPath, unreadable } from "./findings.js";
import { CHANGING_NOTE, digestListing } from "./listing-digest.js";
import { type WalkItem, walkFolder } from "./walk-folder.js";

const MAX_NAMES = 512;
const MAX_READ_BYTES = 64 * 1024 * 1024;

export type PluginReader = (folder: string, base: string) => Promise<AgentFindings>;

export function pluginManifest(folder: string): string {
  return join(folder, ".claude-plugin", "plugin.json");
}

/** Returns a reader that reads each plugin only once, even if the scan finds it in several ways. */
export function createPluginReader(): PluginReader {
  // Holds promises instead of results, so a second caller that arrives during a read shares that
  // read.
  const read = new Map<string, Promise<AgentFindings>>();
  return (folder, base) => {
    // The base is part of the key because the findings show paths relative to it.
    const key = `${base}\0${folder}`;
    const findings = read.get(key) ?? readPlugin(folder, base);
    read.set(key, findings);
    return findings;
  };
}

/** A plugin can run any of its files, so the user approves all of them as they are now. */
async function readPlugin(folder: string, base: string): Promise<AgentFindings> {
  // Taken before the listing, so that the time given to `watchAll` precedes everything read below.
  const readSince = Date.now();
  const manifestPath = pluginManifest(folder);
  const { items, isComplete } = await listItems(folder);
  // Comes before the manifest is read, because the findings for an unreadable manifest need the
  // watched paths too. The manifest is named separately since a listing that was cut short may
  // lack it.
  const watched = await watchAll([folder, manifestPath, ...items.map((item) => item.path)], readSince);
  let manifest: string;
  try {
    manifest = (await readRegularFile(manifestPath)).toString("utf8").trim();
  } catch (error) {
    return { entries: [unreadable(manifestPath, base, errorMessage(error))], watched };
  }

  const files = items.filter((item) => item.kind !== "folder");
  const links = await findLinksOut(files, folder);
  const contents = digestOf((await digestFiles(files, links)).join("\n"));
  const about = {
    group: "claude-settings",
    source: shownPath(manifestPath, base),
    when: "loads as a plugin when Claude starts in this folder",
  } as const;
  const shownFolder = shownPath(folder, base);
  const linkLines = [...links.values()].join("\n");
  const linkNote = linkLines && `Links that leave the plugin folder, which Claude reads too:\n${linkLines}`;
  if (isComplete) {
    const allows = `Allowing this allows the ${files.length} files in ${shownFolder} as they are now.`;
    const value = paragraphs(manifest, allows, linkNote);
    // The text names only the number of files, so an edit to a script leaves it as it was. The
    // identity has to carry that change.
    return { entries: [trustEntry({ ...about, key: "plugin", value, identity: contents })], watched };
  }
  const listing = await digestListing(folder);
  const tooLarge =
    `${shownFolder} holds more than ${MAX_NAMES} files and folders. ` +
    `The scan read the first ${files.length} files; Claude may load the rest.`;
  const value = paragraphs(manifest, tooLarge, linkNote, listing.isComplete ? "" : CHANGING_NOTE);
  const identity = digestOf(`${contents}\n${listing.digest}`);
  return { entries: [trustEntry({ ...about, key: "(plugin too large)", value, identity })], watched };
}

function paragraphs(...texts: string[]): string {
  return texts.filter(Boolean).join("\n\n");
}

async function listItems(folder: string): Promise<{ items: WalkItem[]; isComplete: boolean }> {
  const items: WalkItem[] = [];
  for await (const item of walkFolder(folder)) {
    // Checked before the push: a folder with exactly 512 items is complete, and the 513th ends the
    // walk.
    if (items.length >= MAX_NAMES) return { items, isComplete: false };
    items.push(item);
  }
  return { items, isComplete: true };
}

/** Finds links that lead out of the plugin's folder, or to nothing. Returns "<link> -> <target>" by the link's path. */
async function findLinksOut(files: readonly WalkItem[], folder: string): Promise<Map<string, string>> {
  const links = files.filter((item) => item.kind === "link");
  // Link targets are resolved below, so the root must be too. Otherwise, in a plugin reached
  // through a link, inner targets would seem to lie outside.
  const root = await realpath(folder).catch(() => folder);
  const found = new Map<string, string>();
  for (const { path, relative } of links) {
    const target = await realpath(path).catch(() => null);
    if (target && isInside(target, root)) continue;
    const shown = target ?? (await readlink(path).catch(() => "(unreadable link)"));
    found.set(path, `${relative} -> ${shown}`);
  }
  return found;
}

/**
 * Returns one line for each file, with a digest of its content. After a certain number of bytes, uses the file's size
 * and time instead.
 */
async function digestFiles(files: readonly WalkItem[], links: Map<string, string>): Promise<string[]> {
  const stats = await mapInParallel(files, FILES_AT_ONCE, ({ path }) => stat(path).catch(() => null));
  let left = MAX_READ_BYTES;
  // Runs in listing order before the parallel reads, so timing can't affect which files are
  // skipped. `left` never rises: if it is 0 after one file, that file is still read, but a
  // following file of 1 byte brings it to -1 and isn't.
  const tooMuch = stats.map((file) => {
    // A file that is too large by itself isn't read, so it doesn't count towards the limit.
    if (!file?.isFile() || file.size > MAX_FILE_BYTES) return null;
    left -= file.size;
    return left >= 0
      ? null
      : `past the 64 MB the scan reads of one plugin, so it was not read (${sizeAndChange(file)})`;
  });
  return mapInParallel(files, FILES_AT_ONCE, async ({ path, relative }, index) => {
    // A failed read gives its error message, which is digested in place of the content.
    const content = tooMuch[index] ?? (await readRegularFile(path).catch(errorMessage));
    // For a link that leads out, the line includes the target, so pointing it elsewhere changes
    // the digest even if the content is equal.
    return `${links.get(path) ?? relative}\0${digestOf(content)}`;
  });
}

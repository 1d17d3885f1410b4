import type { Dirent } from "node:fs";
import { lstat, readdir, readFile } from "node:fs/promises";
import { basename, dirname, join, posix } from "node:path";
import {
  extensionOf,
  IGNORED_DESIGN_DIRS,
  isRepoManifest,
  mayEnterRepo,
  mayHoldCredentials,
  PUBLISHABLE_EXTENSIONS,
} from "../../../common/designs/file-rules.js";
import { isObject, parseJson } from "../../../common/json.js";
import { entryExists } from "../../lib/file-there.js";
import { FILES_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";

export interface DesignFiles {
  /** Paths relative to the folder, with "/" as separator. */
  files: string[];
  /** How many symlinks, hidden entries and ignored folders were skipped. */
  skippedEntries: number;
  /** How many files were left out because of their type or name, or because they have several hard links. */
  skippedFiles: number;
}

export function isLeftOut(entry: Dirent): boolean {
  const name = entry.name.toLowerCase();
  return name.startsWith(".") || IGNORED_DESIGN_DIRS.has(name) || entry.isSymbolicLink();
}

/**
 * Finds the files of a design that `takes` accepts. Leaves out files with several hard links, because they may belong
 * to anything on this machine.
 */
async function walkDesignFolder(root: string, takes: (name: string) => boolean): Promise<DesignFiles> {
  const found: DesignFiles = { files: [], skippedEntries: 0, skippedFiles: 0 };
  async function walk(below: string): Promise<void> {
    const entries = await readdir(join(root, below), { withFileTypes: true }).catch(() => []);
    const folders: string[] = [];
    const files: string[] = [];
    for (const entry of entries.sort((a, b) => (a.name < b.name ? -1 : 1))) {
      const path = below + entry.name;
      if (isLeftOut(entry)) found.skippedEntries += 1;
      else if (entry.isDirectory()) folders.push(`${path}/`);
      else if (!entry.isFile()) continue;
      else if (isRepoManifest(entry.name) || !takes(entry.name)) found.skippedFiles += 1;
      else files.push(path);
    }
    const alone = await mapInParallel(files, FILES_AT_ONCE, (path) => hasSingleLink(join(root, path)));
    found.files.push(...files.filter((_, index) => alone[index]));
    found.skippedFiles += alone.filter((isAlone) => !isAlone).length;
    for (const folder of folders) await walk(folder);
  }
  await walk("");
  return found;
}

async function hasSingleLink(path: string): Promise<boolean> {
  const stats = await lstat(path).catch(() => null);
  return stats?.isFile() === true && stats.nlink === 1;
}

/** Returns the files of a folder that may be published. */
export async function listPublishableFiles(root: string): Promise<DesignFiles> {
  const all = await walkDesignFolder(root, isWebFile);
  const isWanted = await createPublishFilter(root, all.files);
  const files = all.files.filter(isWanted);
  return { ...all, files, skippedFiles: all.skippedFiles + all.files.length - files.length };
}

/**
 * Returns the files of a folder that belong in the shared repository: everything that gets published, because sites go
 * live from there, and further files whose names don't look like credentials.
 */
export async function listDesignRepoFiles(root: string): Promise<string[]> {
  const { files } = await walkDesignFolder(root, (name) => mayEnterRepo(name) || isWebFile(name));
  const isPublished = await createPublishFilter(root, files.filter(isWebFile));
  return files.filter((path) => mayEnterRepo(basename(path)) || isPublished(path));
}

const isWebFile = (path: string) => PUBLISHABLE_EXTENSIONS.has(extensionOf(path));

/**
 * Returns a function that checks whether a file may be published. A `.bin` file may only be published if a 3D model
 * refers to it, and a file that may hold credentials only if a page, style sheet or script names it.
 */
async function createPublishFilter(
  root: string,
  files: readonly string[],
): Promise<(path: string) => boolean> {
  const buffers = files.some((path) => extensionOf(path) === "bin")
    ? await buffersOf(root, files)
    : new Set();
  const suspects = new Set(files.filter((path) => mayHoldCredentials(basename(path))));
  const named = await namedInTexts(root, files, suspects);
  return (path) => (extensionOf(path) === "bin" ? buffers.has(path) : !suspects.has(path) || named.has(path));
}

async function buffersOf(root: string, files: readonly string[]): Promise<Set<string>> {
  const buffers = new Set<string>();
  for (const path of files.filter((file) => extensionOf(file) === "gltf")) {
    const model = parseJson(await readFile(join(root, path), "utf8").catch(() => ""));
    const list: unknown = isObject(model) ? model.buffers : [];
    for (const buffer of Array.isArray(list) ? list : []) {
      const uri: unknown = isObject(buffer) ? buffer.uri : null;
      const target = typeof uri === "string" ? pathFrom(path, uri) : null;
      if (target) buffers.add(target);
    }
  }
  return buffers;
}

/** Resolves an address in one of the design's files to a path in the design. Null if it leads elsewhere. */
export function pathFrom(file: string, address: string): string | null {
  const [path = ""] = address.split(/[?#]/, 1);
  if (!path || path.includes(":") || path.startsWith("/")) return null;
  try {
    const target = posix.normalize(posix.join(dirname(file), decodeURIComponent(path)));
    return target === ".." || target.startsWith("../") ? null : target;
  } catch {
    return null;
  }
}

const TEXTS = new Set(["html", "htm", "css", "js", "mjs"]);

async function namedInTexts(
  root: string,
  files: readonly string[],
  suspects: ReadonlySet<string>,
): Promise<Set<string>> {
  const named = new Set<string>();
  if (suspects.size === 0) return named;
  for (const path of files.filter((file) => TEXTS.has(extensionOf(file)))) {
    const text = await readFile(join(root, path), "utf8").catch(() => "");
    for (const suspect of suspects) if (text.includes(basename(suspect))) named.add(suspect);
  }
  return named;
}

export async function repoRootRefusal(root: string): Promise<string | null> {
  if (!(await entryExists(join(root, ".git")))) return null;
  return `Refusing to publish ${root}: it is the top of a git repository, so publishing it would put the repository on the public designs host. Publish its build or output folder instead.`;
}

/** Explains why a folder can't be published; null if it can. */
export async function publishRefusal(root: string, files?: readonly string[]): Promise<string | null> {
  const refusal = await repoRootRefusal(root);
  if (refusal) return refusal;
  const publishable = files ?? (await listPublishableFiles(root)).files;
  if (publishable.includes("index.html")) return null;
  return `Nothing to publish: ${root} has no index.html at its root once dotfiles, ignored folders and non-web files are left out`;
}

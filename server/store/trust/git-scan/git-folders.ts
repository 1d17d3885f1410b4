import { access, constants, readlink, realpath, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, isAbsolute, join, parse, relative, resolve, sep } from "node:path";
import { entryExists } from "../../../lib/file-there.js";
import { foldersUpwards, isInside } from "../../../lib/paths-inside.js";
import { GIT_CALLS_AT_ONCE, mapInParallel } from "../map-in-parallel.js";
import { isIrregular, NotRegularFileError, readRegularFile } from "../regular-file.js";
import { isInclude, isTooLong } from "./git-rules.js";
import { runScanGit } from "./run-scan-git.js";

/** Where a repository keeps its data, as its files say. Git itself wasn't asked. */
export interface GitFolders {
  gitDir: string;
  /** Shared by all worktrees of a repository. */
  commonDir: string;
}

/** Finds the nearest repository as git does: by a `.git` entry, or by a folder that is a repository itself. */
export async function findRepository(folder: string): Promise<{ top: string; folders: GitFolders | null }> {
  for (const top of foldersUpwards(folder)) {
    if (await entryExists(join(top, ".git"))) return { top, folders: await resolveGitEntry(top) };
    const signs = await Promise.all(["HEAD", "objects", "refs"].map((name) => entryExists(join(top, name))));
    if (signs.every(Boolean)) return { top, folders: { gitDir: top, commonDir: await commonDirOf(top) } };
  }
  return { top: folder, folders: null };
}

/** Follows a folder's `.git`, which is a folder or a file that names one. Null if it leads nowhere. */
export function resolveGitEntry(workTree: string): Promise<GitFolders | null> {
  return followGitEntry(join(workTree, ".git"));
}

/** Finds the git folders behind a path, which is a git folder or a file that names one. Null if it leads nowhere. */
export async function followGitEntry(entry: string): Promise<GitFolders | null> {
  try {
    const isFolder = (await stat(entry)).isDirectory();
    const gitDir = isFolder ? entry : await readGitLink(entry, dirname(entry));
    if (!gitDir) return null;
    return { gitDir: await realpath(gitDir), commonDir: await realpath(await commonDirOf(gitDir)) };
  } catch {
    return null;
  }
}

/** Returns the topmost missing folder on the path to a linked worktree's repository. Null if none is missing. */
export async function findMissingFolder(workTree: string): Promise<string | null> {
  const gitDir = await readGitLink(join(workTree, ".git"), workTree).catch(() => null);
  let missing: string | null = null;
  for (const folder of gitDir ? foldersUpwards(gitDir) : []) {
    if (await entryExists(folder)) break;
    missing = folder;
  }
  return missing;
}

async function readGitLink(file: string, workTree: string): Promise<string | null> {
  const line = await readFirstLine(file);
  return line.startsWith("gitdir: ") ? resolve(workTree, line.slice("gitdir: ".length)) : null;
}

async function commonDirOf(gitDir: string): Promise<string> {
  const link = join(gitDir, "commondir");
  return (await entryExists(link)) ? resolve(gitDir, await readFirstLine(link).catch(() => ".")) : gitDir;
}

async function readFirstLine(file: string): Promise<string> {
  return (await readRegularFile(file)).toString("utf8").split(/\r?\n/, 1)[0] ?? "";
}

/** Returns the configuration files that git reads for every command in a repository. */
export function configFilesOf({ gitDir, commonDir }: GitFolders): string[] {
  const files = [
    join(commonDir, "config"),
    join(commonDir, "config.worktree"),
    join(gitDir, "config.worktree"),
  ];
  return [...new Set(files)];
}

/**
 * Finds a pipe or device where git expects a file, also through includes. Reading it would make git hang. Null if there
 * is none.
 */
export async function findIrregularFile(folders: GitFolders, deadline?: number): Promise<string | null> {
  const configFiles = configFilesOf(folders);
  const others = ["HEAD", "index", "commondir"].map((name) => join(folders.gitDir, name));
  for (const file of [...others, ...configFiles]) if (await isIrregular(file)) return file;
  return findIrregularInclude(configFiles, deadline);
}

/** How often to follow includes. This is enough, because git itself only follows them ten levels deep. */
export const INCLUDE_ROUNDS = 11;

async function findIrregularInclude(configFiles: string[], deadline?: number): Promise<string | null> {
  const seen = new Set<string>();
  let round = configFiles;
  for (let count = 0; count < INCLUDE_ROUNDS && round.length > 0; count++) {
    const files = [...new Set(round)].filter((file) => !seen.has(file));
    for (const file of files) seen.add(file);
    const targets = await mapInParallel(files, GIT_CALLS_AT_ONCE, (file) => readIncludes(file, deadline));
    round = [];
    for (const target of targets.flat()) {
      if (await isIrregular(target)) return target;
      round.push(target);
    }
  }
  return null;
}

async function readIncludes(file: string, deadline?: number): Promise<string[]> {
  try {
    if (!/include/i.test((await readRegularFile(file)).toString("latin1"))) return [];
  } catch (error) {
    // Return the file if it was replaced by something else since it was checked. The caller checks it again and stops
    // there.
    return error instanceof NotRegularFileError ? [file] : [];
  }
  // Run git in the root of the file system, where no repository's settings apply.
  const args = ["config", "--file", file, "--no-includes", "--list", "-z"];
  const { stdout } = await runScanGit(parse(file).root, args, { deadline });
  return parseSettings(stdout)
    .filter((setting) => isInclude(setting.key) && !isTooLong(setting))
    .map(({ value }) => includeTarget(value, dirname(file)));
}

export interface GitSetting {
  key: string;
  value: string;
}

export function parseSettings(output: string): GitSetting[] {
  return output.split("\0").filter(Boolean).map(parseSetting);
}

/** Splits a setting at its first line feed. A setting without a value has none. */
export function parseSetting(text: string): GitSetting {
  const end = text.indexOf("\n");
  return end === -1 ? { key: text, value: "" } : { key: text.slice(0, end), value: text.slice(end + 1) };
}

/**
 * Returns the path that an include names. Doesn't normalise it, because ".." after a link leads elsewhere than the text
 * says.
 */
export function includeTarget(value: string, folder: string): string {
  const path = expandHome(value);
  return isAbsolute(path) ? path : `${folder}${sep}${path}`;
}

export function expandHome(path: string): string {
  return path.startsWith("~/") ? join(process.env.HOME || homedir(), path.slice(2)) : path;
}

/** Returns a repository's file as the user sees it. The name is the same in each checkout. */
export function shownGitPath(path: string, commonDir: string, topLevel: string): string {
  const plain = resolve(path);
  if (isInside(plain, commonDir)) return join(".git", relative(commonDir, plain));
  return isInside(plain, topLevel) ? relative(topLevel, plain) || "." : plain;
}

/** Checks whether git would treat this as a repository. The agent uses the same criteria. */
export async function isSoundGitFolder({ gitDir, commonDir }: GitFolders): Promise<boolean> {
  const head = join(gitDir, "HEAD");
  try {
    const target = await readlink(head).catch(() => null);
    const text = target ?? (await readRegularFile(head)).subarray(0, 255).toString("latin1");
    const isHead = target === null ? /^(?:ref:\s*refs\/|[0-9a-f]{40})/i.test(text) : text.startsWith("refs/");
    if (!isHead) return false;
    await Promise.all(["objects", "refs"].map((name) => access(join(commonDir, name), constants.X_OK)));
    return true;
  } catch {
    return false;
  }
}

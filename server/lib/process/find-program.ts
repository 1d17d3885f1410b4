import { accessSync, constants, existsSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { posix, win32 } from "node:path";
import { usualFolders } from "./usual-folders.js";

/** Where to search. Missing options are taken from this machine. */
export interface FindOptions {
  platform?: NodeJS.Platform;
  /** The search path, as in PATH. */
  path?: string;
  exists?: (path: string) => boolean;
  home?: string;
  /** Windows: the roaming and the local application-data folder. */
  appData?: string;
  localAppData?: string;
  /** Windows: the executable extensions, as in PATHEXT. */
  extensions?: string;
}

const DEFAULT_EXTENSIONS = ".COM;.EXE;.BAT;.CMD";
const USUAL_EXTENSIONS = [".cmd", ".exe", ".ps1", ".bat"];
const PROGRAM_FILE = /\.(?:exe|com|cmd|bat)$/i;
const EXTENSION_RANKS = [".exe", ".cmd", ".bat"];

/** Returns the file names that a program can have, the best one first. */
export function agentCandidateNames(name: string, options: FindOptions = {}): string[] {
  if ((options.platform ?? process.platform) !== "win32" || PROGRAM_FILE.test(name)) return [name];
  const listed = (options.extensions ?? process.env.PATHEXT ?? DEFAULT_EXTENSIONS)
    .split(";")
    .map((extension) => extension.trim().toLowerCase())
    .filter((extension) => extension.startsWith("."));
  const extensions = [...new Set([...listed, ...USUAL_EXTENSIONS])];
  return extensions.sort((a, b) => rankOf(a) - rankOf(b)).map((extension) => name + extension);
}

function rankOf(extension: string): number {
  const rank = EXTENSION_RANKS.indexOf(extension);
  return rank === -1 ? EXTENSION_RANKS.length : rank;
}

/**
 * Searches for a program on the search path, then in the folders that installers use. These may be missing from the
 * search path if this program was started from a desktop. Null if the program isn't found.
 */
export function findAgentOnPath(name: string, options: FindOptions = {}): string | null {
  const isWindows = (options.platform ?? process.platform) === "win32";
  const exists = options.exists ?? (isWindows ? existsSync : isProgram);
  const join = isWindows ? win32.join : posix.join;
  const names = agentCandidateNames(name, options);
  for (const folder of searchFolders(name, isWindows, options)) {
    for (const candidate of names) {
      const path = join(folder, candidate);
      if (exists(path)) return path;
    }
  }
  return null;
}

/** Whether a path is an executable file. The system also skips anything else on the search path. */
function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

function searchFolders(name: string, isWindows: boolean, options: FindOptions): Set<string> {
  const searchPath = options.path ?? process.env.PATH ?? "";
  const home = options.home ?? homedir();
  if (!isWindows) {
    const folders = searchPath.split(":").map((folder) => folder.trim());
    return new Set([...folders.filter(Boolean), ...usualFolders("linux", home)]);
  }
  const roaming = options.appData ?? (process.env.APPDATA || win32.join(home, "AppData", "Roaming"));
  const local = options.localAppData ?? (process.env.LOCALAPPDATA || win32.join(home, "AppData", "Local"));
  return new Set([
    ...searchPath.split(";").map(windowsFolder).filter(Boolean),
    win32.join(roaming, "npm"),
    win32.join(local, "Programs", name),
    win32.join(home, ".local", "bin"),
  ]);
}

/** Removes the quotes and the final backslashes that an entry of a Windows search path may have. */
function windowsFolder(entry: string): string {
  return entry
    .trim()
    .replace(/^"(.*)"$/, "$1")
    .trim()
    .replace(/\\+$/, "")
    .trim();
}

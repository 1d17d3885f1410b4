import { homedir } from "node:os";
import { join, posix, win32 } from "node:path";

/**
 * The folders in which installers put a user's tools. A program that is started from a desktop often lacks them in its
 * search path.
 */
export function usualFolders(platform = process.platform, home = homedir()): string[] {
  return platform === "win32"
    ? [join(process.env.APPDATA || join(home, "AppData", "Roaming"), "npm"), join(home, ".local", "bin")]
    : ["/opt/homebrew/bin", "/usr/local/bin", join(home, ".local", "bin")];
}

/**
 * Adds the usual folders to the end of a search path, so that programs found there can also be started. Removes
 * relative folders such as "./node_modules/.bin", because they would be searched in each project's folder, where
 * anybody may have put a "git".
 */
export function augmentPath(path: string, platform = process.platform, home = homedir()): string {
  const { delimiter, isAbsolute } = platform === "win32" ? win32 : posix;
  // On Windows, a folder may be in quotes.
  const bare = (folder: string) => (platform === "win32" ? folder.replace(/^"/, "") : folder);
  const folders = path.split(delimiter).filter((folder) => isAbsolute(bare(folder)));
  const extra = usualFolders(platform, home).filter((folder) => !folders.includes(folder));
  return [...folders, ...extra].join(delimiter);
}

import { homedir } from "node:os";
import { join } from "node:path";

/** Where installers put a user's tools: a program that is started from a desktop often has a shorter search path. */
export function usualFolders(platform = process.platform, home = homedir()): string[] {
  return platform === "win32"
    ? [join(process.env.APPDATA || join(home, "AppData", "Roaming"), "npm"), join(home, ".local", "bin")]
    : ["/opt/homebrew/bin", "/usr/local/bin", join(home, ".local", "bin")];
}

/** A search path with these folders at its end, so that whatever is found there can be started, too. */
export function augmentPath(path: string, platform = process.platform, home = homedir()): string {
  const separator = platform === "win32" ? ";" : ":";
  const folders = path.split(separator).filter(Boolean);
  const extra = usualFolders(platform, home).filter((folder) => !folders.includes(folder));
  return [...folders, ...extra].join(separator);
}

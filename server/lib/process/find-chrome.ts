/*
 * Lists the places where Chrome or Chromium may be, in order of preference, and returns the first
 * that exists. A program named in the environment skips the list.
 */
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { delimiter, join } from "node:path";

export interface FindChromeOptions {
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  home?: string;
  exists?: (path: string) => boolean;
}

const NAMES = ["google-chrome", "google-chrome-stable", "chromium", "chromium-browser", "chrome"];
const MAC_APPS = ["Google Chrome", "Chromium"];
const WINDOWS_PROGRAM = ["Google", "Chrome", "Application", "chrome.exe"];

/**
 * Finds Chrome or Chromium on this machine. Null if there is none. `PLENARA_BROWSER` names another program, and we
 * don't check whether that exists.
 */
export function findChrome(options: FindChromeOptions = {}): string | null {
  const { env = process.env, platform = process.platform, home = homedir(), exists = existsSync } = options;
  // A value of nothing but spaces becomes empty and counts as not set.
  const chosen = env.PLENARA_BROWSER?.trim();
  if (chosen) return chosen;
  return pathsOf(env, platform, home).find((path) => exists(path)) ?? null;
}

function pathsOf(env: NodeJS.ProcessEnv, platform: NodeJS.Platform, home: string): string[] {
  if (platform === "win32") {
    // A variable that is unset or empty adds no path, because `join` would throw on undefined.
    const folders = [env.PROGRAMFILES, env["PROGRAMFILES(X86)"], env.LOCALAPPDATA];
    return folders.flatMap((folder) => (folder ? [join(folder, ...WINDOWS_PROGRAM)] : []));
  }
  // Drops relative and empty entries, whose meaning would depend on the working folder.
  const folders = (env.PATH ?? "").split(delimiter).filter((folder) => folder.startsWith("/"));
  const usual = ["/usr/bin", "/usr/local/bin", "/snap/bin", "/opt/google/chrome"];
  // Tries all names in one folder before the next folder. So `/a/chromium` wins over
  // `/b/google-chrome` if `/a` comes first.
  const onPath = [...folders, ...usual].flatMap((folder) => NAMES.map((name) => join(folder, name)));
  if (platform !== "darwin") return onPath;
  const apps = ["/Applications", join(home, "Applications")].flatMap((folder) =>
    MAC_APPS.map((name) => join(folder, `${name}.app`, "Contents", "MacOS", name)),
  );
  // Installed applications come before any command on the search path.
  return [...apps, ...onPath];
}

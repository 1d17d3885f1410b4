import { readFileSync, realpathSync } from "node:fs";
import { dirname, isAbsolute, join, relative } from "node:path";
import { fileURLToPath } from "node:url";
import { once } from "./once.js";

/** The symlink next to an installed build that leads to the newest version. An update replaces it. */
export const CURRENT_LINK = "current";

/** The real path of the running version's folder. An update may remove that folder later. */
export const realRoot = once((): string => {
  const start = realpathSync(dirname(fileURLToPath(import.meta.url)));
  for (let folder = start; ; folder = dirname(folder)) {
    if (isProgramRoot(folder)) return folder;
    if (dirname(folder) === folder) return dirname(start);
  }
});

/**
 * The folder with `package.json`, `resources/` and `dist/`, however the program was started. Always has the same
 * spelling, because texts with this path are compared later. For an installed build that is the path through `current`,
 * because an update removes the real folder.
 */
export const programRoot = once((): string => {
  const root = realRoot();
  if (!isPackagedBuild()) return root;
  const link = join(dirname(root), CURRENT_LINK);
  return realPathOf(link) === root ? link : root;
});

/** Resolves a path. If it belongs to this program, returns the form that is still valid after an update. */
export function lastingPath(path: string): string {
  const real = realPathOf(path) ?? path;
  const below = relative(realRoot(), real);
  return below.startsWith("..") || isAbsolute(below) ? real : join(programRoot(), below);
}

function realPathOf(path: string): string | null {
  try {
    return realpathSync(path);
  } catch {
    return null;
  }
}

function isProgramRoot(folder: string): boolean {
  return readManifest(folder)?.name === "plenara";
}

interface Manifest {
  name?: unknown;
  version?: unknown;
  /** Added by the packaging, so it is missing in a checkout. */
  isPackaged?: unknown;
}

function readManifest(folder: string): Manifest | null {
  try {
    return JSON.parse(readFileSync(join(folder, "package.json"), "utf8"));
  } catch {
    return null;
  }
}

export const getPkgVersion = once((): string => {
  const version = readManifest(realRoot())?.version;
  return typeof version === "string" ? version : "0.0.0";
});

/** Returns the path of a shipped file or folder in `resources/`, even if it doesn't exist. */
export function resourcePath(below: string): string {
  return join(programRoot(), "resources", below);
}

/** Whether this is an installed build and not a checkout. */
export const isPackagedBuild = once((): boolean => readManifest(realRoot())?.isPackaged === true);

/** The built program that other processes start. */
export function programFile(): string {
  return join(programRoot(), "dist", "cli.js");
}

import { readFileSync, realpathSync } from "node:fs";
import { dirname, isAbsolute, join, relative } from "node:path";
import { fileURLToPath } from "node:url";
import { once } from "./once.js";

/** The link beside an installed build that leads to the newest one. An update replaces it. */
export const CURRENT_LINK = "current";

/** The folder of the version that runs, by its real name, which an update may remove later. */
export const realRoot = once((): string => {
  const start = realpathSync(dirname(fileURLToPath(import.meta.url)));
  for (let folder = start; ; folder = dirname(folder)) {
    if (isProgramRoot(folder)) return folder;
    if (dirname(folder) === folder) return dirname(start);
  }
});

/**
 * The folder that holds `package.json`, `resources/` and `dist/`, whether the program runs from its sources, from
 * `dist/`, from a split-off chunk or through a linked name. One spelling only, since texts that hold this path are
 * compared later: the real one, or that through `current` in an installed build, whose real one an update removes.
 */
export const programRoot = once((): string => {
  const root = realRoot();
  if (!isPackagedBuild()) return root;
  const link = join(dirname(root), CURRENT_LINK);
  return realPathOf(link) === root ? link : root;
});

/** A file of this program by the name that stays. */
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
  /** Packaging sets it. */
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

/** A shipped file or folder below `resources/`; the path is given even when nothing is there. */
export function resourcePath(below: string): string {
  return join(programRoot(), "resources", below);
}

/** Whether this is an installed build, not a checkout. */
export const isPackagedBuild = once((): boolean => readManifest(realRoot())?.isPackaged === true);

/** The built program, which other processes start. */
export function programFile(): string {
  return join(programRoot(), "dist", "cli.js");
}

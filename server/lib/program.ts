import { readFileSync, realpathSync } from "node:fs";
import { dirname, join, sep } from "node:path";
import { fileURLToPath } from "node:url";
import { once } from "./once.js";

/**
 * The folder that holds `package.json`, `resources/` and `dist/`, whether the program runs from its
 * sources, from `dist/`, from a split-off chunk or through a linked name. Real, since texts that hold
 * this path are compared later.
 */
export const programRoot = once((): string => {
  const start = realpathSync(dirname(fileURLToPath(import.meta.url)));
  for (let folder = start; ; folder = dirname(folder)) {
    if (isProgramRoot(folder)) return folder;
    if (dirname(folder) === folder) return dirname(start);
  }
});

function isProgramRoot(folder: string): boolean {
  return readManifest(folder)?.name === "plenara";
}

function readManifest(folder: string): { name?: unknown; version?: unknown } | null {
  try {
    return JSON.parse(readFileSync(join(folder, "package.json"), "utf8"));
  } catch {
    return null;
  }
}

export const getPkgVersion = once((): string => {
  const version = readManifest(programRoot())?.version;
  return typeof version === "string" ? version : "0.0.0";
});

const ARCHIVE = `${sep}app.asar${sep}`;
const UNPACKED_ARCHIVE = `${sep}app.asar.unpacked${sep}`;

/** In the packaged desktop, files that are run, copied or served lie unpacked beside the archive. */
export function outsideArchive(path: string): string {
  return path.replace(ARCHIVE, UNPACKED_ARCHIVE);
}

/** A shipped file or folder below `resources/`; the path is given even when nothing is there. */
export function resourcePath(below: string): string {
  return outsideArchive(join(programRoot(), "resources", below));
}

/** Whether this is the packaged desktop build. */
export function isPackagedBuild(): boolean {
  return `${programRoot()}${sep}`.includes(ARCHIVE);
}

/** The built program, which other processes start. */
export function programFile(): string {
  return join(programRoot(), "dist", "cli.js");
}

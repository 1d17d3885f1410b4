import { createHash, randomBytes } from "node:crypto";
import type { Dirent } from "node:fs";
import { readdir, readFile, rename, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import type { ChipFile } from "../../../../common/cowork/chip-package.js";
import { errorCode } from "../../../lib/file-error.js";
import { STATE_FILE_LOCK } from "../../../lib/file-lock.js";
import { withNamedLock } from "../../../store/named-lock.js";
import { FILES_AT_ONCE, mapInParallel } from "../../../store/trust/map-in-parallel.js";

/** Returns the folder in which an agent that works in `folder` looks for its skills. */
export const skillsIn = (folder: string) => join(folder, ".claude", "skills");

const BUILD = ".skills-tmp-";
const PARKED = ".skills-old-";

/** Waits long enough for another process to copy all skills. */
const LOCK = { ...STATE_FILE_LOCK, patienceMs: 60_000 };

/** Changes a folder's skills while holding their lock. First repairs what an interrupted change left behind. */
export function changeSkills<T>(folder: string, change: () => Promise<T>): Promise<T> {
  return withNamedLock(
    `skills-${createHash("sha256").update(folder).digest("hex")}`,
    async () => {
      await repair(folder);
      return change();
    },
    LOCK,
  );
}

/**
 * Cleans up after interrupted changes. A change that was interrupted between its two renames has left all skills in a
 * folder with the prefix `PARKED`, so this moves them back.
 */
async function repair(folder: string): Promise<void> {
  const parent = join(folder, ".claude");
  const names: string[] = await readdir(parent).catch(() => []);
  const parked = names.filter((name) => name.startsWith(PARKED)).map((name) => join(parent, name));
  if (parked.length > 0 && !names.includes("skills")) {
    const ages = await Promise.all(parked.map(async (path) => (await stat(path)).ctimeMs));
    const [newest = ""] = parked.splice(ages.indexOf(Math.max(...ages)), 1);
    await rename(newest, skillsIn(folder));
  }
  const unfinished = names.filter((name) => name.startsWith(BUILD)).map((name) => join(parent, name));
  for (const path of [...parked, ...unfinished]) await rm(path, { recursive: true, force: true });
}

/**
 * Replaces all skills of a folder at once. `fill` writes the new ones into a temporary folder. If anything fails, the
 * old skills stay.
 */
export async function replaceSkills(folder: string, fill: (build: string) => Promise<void>): Promise<void> {
  const mark = `${process.pid}-${randomBytes(6).toString("hex")}`;
  const live = skillsIn(folder);
  const build = join(folder, ".claude", `${BUILD}${mark}`);
  const parked = join(folder, ".claude", `${PARKED}${mark}`);
  try {
    await fill(build);
    const hadSkills = await rename(live, parked).then(
      () => true,
      (error) => {
        if (errorCode(error) === "ENOENT") return false;
        throw error;
      },
    );
    try {
      await rename(build, live);
    } catch (error) {
      if (hadSkills) await rename(parked, live);
      throw error;
    }
    await rm(parked, { recursive: true, force: true });
  } finally {
    await rm(build, { recursive: true, force: true }).catch(() => {});
  }
}

/** Returns the names of a folder's skills. Empty if the folder doesn't exist. */
export async function skillNames(folder: string): Promise<string[]> {
  const entries = await readdir(skillsIn(folder), { withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isDirectory() || entry.isSymbolicLink()).map(({ name }) => name);
}

export interface SkillContent {
  /** The ordinary files, read as text. */
  files: ChipFile[];
  /** Whether the skill also contains links or other special files. */
  hasOthers: boolean;
}

/** Reads all files of a skill, including those in subfolders. */
export async function readSkillFolder(folder: string): Promise<SkillContent> {
  const entries = await entriesBelow(folder);
  const files = entries.filter(({ entry }) => entry.isFile());
  return {
    files: await mapInParallel(files, FILES_AT_ONCE, async ({ path }) => ({
      path,
      content: await readFile(join(folder, path), "utf8"),
    })),
    hasOthers: files.length < entries.length,
  };
}

async function entriesBelow(folder: string, prefix = ""): Promise<{ path: string; entry: Dirent }[]> {
  const found: { path: string; entry: Dirent }[] = [];
  for (const entry of await readdir(join(folder, prefix), { withFileTypes: true })) {
    const path = `${prefix}${entry.name}`;
    if (entry.isDirectory()) found.push(...(await entriesBelow(folder, `${path}/`)));
    else found.push({ path, entry });
  }
  return found;
}

/** Returns a hash that shows whether a skill has changed since it was written. */
export function capabilityFilesHash(files: readonly ChipFile[]): string {
  const hash = createHash("sha256");
  for (const { path, content } of files.toSorted((one, other) => one.path.localeCompare(other.path))) {
    hash.update(path).update("\0").update(content).update("\0");
  }
  return hash.digest("hex");
}

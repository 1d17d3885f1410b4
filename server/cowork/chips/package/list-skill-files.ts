/*
 * Walks a skill's folder depth first and collects its files with their stats, or throws a
 * `ChipPackageProblem` at the first entry that can't belong to a package. The counts of files,
 * folders and bytes are shared by all levels of the walk, so the limits hold for the whole tree
 * and not for each folder.
 */
import type { Stats } from "node:fs";
import { lstat, opendir } from "node:fs/promises";
import { join } from "node:path";
import {
  PACKAGE_MAX_BYTES,
  PACKAGE_MAX_FILES,
  PACKAGE_MAX_FOLDERS,
} from "../../../../common/cowork/chip-package.js";
import { FILES_AT_ONCE, mapInParallel } from "../../../store/trust/map-in-parallel.js";
import { isStrictlyInside } from "../registry/capability.js";
import { ChipPackageProblem, LINK_PROBLEM } from "./read-pinned-file.js";

export interface SkillFileEntry {
  /** Relative to the skill's folder, with "/" on all systems. */
  path: string;
  /**
   * Describes the file at the time of the listing; it may have changed by the time it is read.
   */
  stats: Stats;
}

/** A folder with this many entries exceeds a limit anyway, so its other entries needn't be read. */
const ENOUGH_ENTRIES = PACKAGE_MAX_FILES + PACKAGE_MAX_FOLDERS + 1;

/** Lists the files of a skill, sorted by path. Throws if the skill contains a link or exceeds a limit. */
export async function listSkillFiles(skill: string, manifestBytes: number): Promise<SkillFileEntry[]> {
  const files: SkillFileEntry[] = [];
  let folders = 0;
  // The manifest lies outside the skill's folder but counts towards the same size limit.
  let bytes = manifestBytes;

  async function walk(prefix: string): Promise<void> {
    const names = await firstNames(join(skill, prefix));
    const entries = await mapInParallel(names, FILES_AT_ONCE, async (name) => {
      const path = `${prefix}${name}`;
      // `lstat` describes a link itself. With `stat`, the link check below would never apply.
      return { path, stats: await lstat(join(skill, path)) };
    });
    // The entries are checked one after the other, although their stats were read in parallel, so
    // the shared counts are exact at each check.
    for (const entry of entries) {
      const { path, stats } = entry;
      if (stats.isSymbolicLink()) throw new ChipPackageProblem(LINK_PROBLEM);
      if (!isStrictlyInside(skill, path)) {
        throw new ChipPackageProblem(`The path "${path}" leaves the skill folder.`);
      }
      if (stats.isDirectory()) {
        folders += 1;
        if (folders > PACKAGE_MAX_FOLDERS) {
          throw new ChipPackageProblem(
            `The chip package has more than ${PACKAGE_MAX_FOLDERS} files and folders.`,
          );
        }
        await walk(`${path}/`);
        continue;
      }
      if (!stats.isFile()) {
        throw new ChipPackageProblem(
          `"${path}" isn't an ordinary file or folder, so it can't be part of a chip.`,
        );
      }
      // This has to come after the branch for folders, because a folder commonly has more than one
      // link on its own.
      if (stats.nlink > 1) {
        throw new ChipPackageProblem(`"${path}" is linked to a file outside the package.`);
      }
      // The check precedes the push: with a limit of 200, the 201st file finds 200 in the list and
      // is refused.
      if (files.length >= PACKAGE_MAX_FILES) {
        throw new ChipPackageProblem(`The chip package has more than ${PACKAGE_MAX_FILES} files.`);
      }
      bytes += stats.size;
      if (bytes > PACKAGE_MAX_BYTES) throw new ChipPackageProblem("The chip package is bigger than 2 MB.");
      files.push(entry);
    }
  }

  await walk("");
  // Compares UTF-16 code units, so `B.md` comes before `b/x.md` whatever the locale. `packageHash`
  // depends on the order of the files.
  return files.sort((one, other) => (one.path < other.path ? -1 : 1));
}

async function firstNames(folder: string): Promise<string[]> {
  const names: string[] = [];
  // `opendir` hands out entries bit by bit, so a huge folder is never listed in full. Leaving the
  // loop early also closes the folder.
  for await (const { name } of await opendir(folder, { bufferSize: 128 })) {
    names.push(name);
    if (names.length === ENOUGH_ENTRIES) break;
  }
  return names;
}

/*
 * Brings a folder's installed skills in line with a set from the registry. The set is checked
 * first, then a complete new skills folder is built under the lock and swapped in for the old one.
 * Because the whole folder is replaced, everything that should survive must be copied into the new
 * one. A marker file keeps a hash of each skill written, and the next run uses it to tell skills
 * that it may remove from those that a user has changed.
 */
import { copyFile, lstat, mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { ChipFile } from "../../../../common/cowork/chip-package.js";
import { ownEntries, parseJson } from "../../../../common/json.js";
import { isPlainName } from "../../../../common/plain-name.js";
import { copyDirRecursive, copyLink } from "../../../agents/worktrees/copy-files.js";
import { FILES_AT_ONCE, mapInParallel } from "../../../store/trust/map-in-parallel.js";
import { isStrictlyInside } from "../registry/capability.js";
import {
  capabilityFilesHash,
  changeSkills,
  readSkillFolder,
  replaceSkills,
  skillsIn,
} from "./skill-folder.js";

/** A skill from the registry with its files. */
export interface SkillSource {
  /**
   * The id becomes the name of the skill's folder, and the path of each file is relative to that
   * folder.
   */
  record: { id: string };
  files: readonly ChipFile[];
}

/**
 * The marker maps ids to hashes. It lies next to the skills folder, not in it, so swapping that
 * folder leaves the marker in place.
 */
const markerOf = (folder: string) => join(folder, ".claude", ".capabilities-materialized.json");

/**
 * Writes the registry's skills into a folder. Removes skills that are no longer in the registry, unless a user has
 * changed them. All other skills stay.
 */
export async function materializeCapabilities(folder: string, set: readonly SkillSource[]): Promise<void> {
  if (set.length === 0) {
    throw new Error(
      "refusing to materialize empty capability set; this would erase all installed skills. " +
        "skip the call if there is nothing to materialize",
    );
  }
  // The whole set is checked before the first write, so one bad entry leaves the folder as it was.
  checkPaths(folder, set);
  // An entry without files is treated as if it weren't in the set, so an unchanged copy from an
  // earlier run is removed.
  const written = set.filter(({ files }) => files.length > 0);
  if (written.length === 0) {
    throw new Error(
      "refusing to materialize a capability set with no content (every entry has files: []); " +
        "this would erase all installed skills. skip the call if there is nothing to materialize",
    );
  }
  await changeSkills(folder, async () => {
    const ids = new Set(written.map(({ record }) => record.id));
    // This needs the old marker and the old skills, so it must run before both are replaced, and
    // under the lock so that no other run changes them meanwhile.
    const dropped = await untouchedSkills(folder, ids);
    await mkdir(join(folder, ".claude"), { recursive: true });
    await replaceSkills(folder, async (build) => {
      // A skill whose id is in the set is always replaced, even if a user has changed it. Changes
      // only protect skills that the registry no longer has.
      await copyOthers(skillsIn(folder), build, (name) => ids.has(name) || dropped.has(name));
      for (const { record, files } of written) await writeSkill(join(build, record.id), files);
    });
    const hashes = written.map(({ record, files }) => [record.id, capabilityFilesHash(files)]);
    // Written after the swap, and only with the skills of this run. A changed skill that the
    // registry dropped is therefore no longer listed, and later runs treat it like a user's own.
    await writeFile(markerOf(folder), JSON.stringify(Object.fromEntries(hashes)));
  });
}

function checkPaths(folder: string, set: readonly SkillSource[]): void {
  for (const { record, files } of set) {
    if (!isPlainName(record.id)) throw new Error(`unsafe capability id: ${record.id}`);
    // The path must lie below the skill's folder. An empty path means the folder itself, so it is
    // refused too.
    const outside = files.find(({ path }) => !isStrictlyInside(join(skillsIn(folder), record.id), path));
    if (outside) throw new Error(`unsafe path in capability ${record.id}: ${outside.path}`);
  }
}

/** Finds skills that we wrote, that nobody has changed, and that are no longer needed. */
export async function untouchedSkills(folder: string, asked: ReadonlySet<string>): Promise<Set<string>> {
  const marker = parseJson(await readFile(markerOf(folder), "utf8").catch(() => ""));
  // The ids come from a file on disk and are joined into paths below, so they are checked again.
  const gone = ownEntries(marker).filter(([id]) => isPlainName(id) && !asked.has(id));
  const checked = await mapInParallel(gone, FILES_AT_ONCE, async ([id, hash]) => {
    const skill = join(skillsIn(folder), id);
    // `lstat` doesn't follow links, so a skill that was replaced by a link to a folder doesn't
    // count as ours and is kept.
    const isFolder = await lstat(skill).then(
      (entry) => entry.isDirectory(),
      () => false,
    );
    const content = isFolder && (await readSkillFolder(skill).catch(() => null));
    // The hash covers only ordinary files. Without `hasOthers`, a skill to which a user added just
    // a link would look unchanged and be removed. A skill that can't be read is kept as well.
    return content && !content.hasOthers && capabilityFilesHash(content.files) === hash ? [id] : [];
  });
  return new Set(checked.flat());
}

async function copyOthers(from: string, to: string, isLeftOut: (name: string) => boolean): Promise<void> {
  await mkdir(to, { recursive: true });
  // On a first run there is no skills folder yet, so there is nothing to copy.
  const entries = await readdir(from, { withFileTypes: true }).catch(() => []);
  for (const entry of entries) {
    if (isLeftOut(entry.name)) continue;
    const [source, target] = [join(from, entry.name), join(to, entry.name)];
    if (entry.isDirectory()) await copyDirRecursive(source, target);
    // Copy links unchanged. Both folders have the same parent, so relative links stay valid.
    else if (entry.isSymbolicLink()) await copyLink(source, target);
    else if (entry.isFile()) await copyFile(source, target);
  }
}

async function writeSkill(folder: string, files: readonly ChipFile[]): Promise<void> {
  for (const { path, content } of files) {
    const target = join(folder, path);
    await mkdir(dirname(target), { recursive: true });
    await writeFile(target, content);
  }
}

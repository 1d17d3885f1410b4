import { rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { isFolder } from "../../lib/file-there.js";
import { getBundledSkillsDir } from "../../store/paths.js";
import { isSameFile } from "../git/same-file.js";
import { notePlaced, placedFiles } from "../memory/placed-files.js";
import { copyDirRecursive } from "./copy-files.js";
import { hideWithin, IGNORE_FILE, PARTIAL_SUFFIX } from "./exclude.js";
import { filesOfSkill, isAdapted, SKILL_HISTORY, SKILLS_FOLDER } from "./made-by-programs.js";

/**
 * Copies a bundled skill into a card's folder or updates it, and returns whether it did. A skill that the card has
 * changed or written itself stays as it is.
 */
export async function placeSkill(folder: string, name: string): Promise<boolean> {
  const skill = `${SKILLS_FOLDER}/${name}`;
  const [shipped, copy] = [join(getBundledSkillsDir(), name), join(folder, skill)];
  if (await isFolder(copy)) {
    const placed = await placedFiles(folder);
    const isOurs = [...placed.keys()].some((path) => path.startsWith(`${skill}/`));
    const isUnchanged = isOurs && !(await isAdapted(folder, skill, placed));
    if (await isSameSkill(shipped, copy)) {
      // Record an identical copy that has no record yet. It is from an earlier version, or from a server that was
      // killed before recording it.
      if (!isUnchanged) await noteSkill(folder, skill);
      return false;
    }
    if (!isUnchanged) return false;
  }
  await replaceCopy(shipped, copy);
  await noteSkill(folder, skill);
  return true;
}

async function noteSkill(folder: string, skill: string): Promise<void> {
  const files = await filesOfSkill(join(folder, skill));
  await hideSkill(join(folder, skill), files);
  const paths = [...files, IGNORE_FILE].map((file) => `${skill}/${file}`);
  await notePlaced(folder, paths, { insteadOf: `${skill}/` });
}

const hideSkill = (copy: string, files: readonly string[]) =>
  hideWithin(copy, [...files, `${SKILL_HISTORY}/`]);

/**
 * Replaces a skill with a newer copy. Completes the new copy before it removes the old one, because an agent may be
 * using it. Keeps what the skill has learned.
 */
async function replaceCopy(shipped: string, copy: string): Promise<void> {
  const next = `${copy}.new.${process.pid}${PARTIAL_SUFFIX}`;
  const previous = `${copy}.old.${process.pid}${PARTIAL_SUFFIX}`;
  try {
    await copyDirRecursive(shipped, next);
    await hideSkill(next, await filesOfSkill(next));
    if (await isFolder(copy)) {
      await rename(copy, previous);
      if (await isFolder(join(previous, SKILL_HISTORY))) {
        await rm(join(next, SKILL_HISTORY), { recursive: true, force: true });
        await rename(join(previous, SKILL_HISTORY), join(next, SKILL_HISTORY));
      }
    }
    await rename(next, copy);
  } finally {
    await rm(next, { recursive: true, force: true });
  }
  await rm(previous, { recursive: true, force: true });
}

async function isSameSkill(shipped: string, copy: string): Promise<boolean> {
  const [files, present] = await Promise.all([filesOfSkill(shipped), filesOfSkill(copy)]);
  if (files.length !== present.length) return false;
  const areSame = files.map((file) => isSameFile(join(shipped, file), join(copy, file)));
  return (await Promise.all(areSame)).every(Boolean);
}

import { createHash } from "node:crypto";
import { mkdir, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { ownEntries, parseJson } from "../../../../common/json.js";
import { copyDirRecursive } from "../../../agents/worktrees/copy-files.js";
import { isFolder } from "../../../lib/file-there.js";
import { ensureDir } from "../../../store/json-file.js";
import { changeSkills, skillNames, skillsIn } from "./skill-folder.js";
import { forgetResolved } from "./sync-skills.js";

/** The file with the names of all skills that the app knows, even if it doesn't ship them. */
const MANIFEST = ".voxbury-manifest.json";
/** The file with the hash that each skill had when we copied it from the app. */
const HASHES = ".voxbury-skill-hashes.json";

/**
 * Copies the app's own skills into a folder if they are missing there or have changed in the app. Leaves all other
 * skills alone. False if the app ships none of the skills.
 */
export async function placeAppSkills(
  folder: string,
  from: string,
  names: readonly string[],
): Promise<boolean> {
  const shipped = new Map<string, string>();
  for (const name of names) {
    const hash = await hashOf(join(from, name));
    if (hash) shipped.set(name, hash);
  }
  if (shipped.size === 0) return false;
  await ensureDir(folder);
  await changeSkills(folder, async () => {
    const text = await readFile(join(folder, HASHES), "utf8").catch(() => "");
    const known = new Map(ownEntries(parseJson(text)));
    const there = new Set(await skillNames(folder));
    const changed = [...shipped].filter(([name, hash]) => !there.has(name) || known.get(name) !== hash);
    if (changed.length === 0) return;
    for (const [name] of changed) await replaceSkill(join(from, name), skillsIn(folder), name);
    // Make the next sync write the registry's versions of these skills again, because we have just replaced them.
    await forgetResolved(folder);
    await writeFile(join(folder, MANIFEST), JSON.stringify(names.toSorted()));
    const hashes = Object.fromEntries([...known, ...changed]);
    await writeFile(join(folder, HASHES), JSON.stringify(hashes));
  });
  return true;
}

async function replaceSkill(from: string, skills: string, name: string): Promise<void> {
  const copy = join(skills, "..", `.skills-tmp-${process.pid}-${name}`);
  await mkdir(skills, { recursive: true });
  await rm(copy, { recursive: true, force: true });
  await copyDirRecursive(from, copy);
  await rm(join(skills, name), { recursive: true, force: true });
  await rename(copy, join(skills, name));
}

/** Returns a hash of all files of a skill. Null if the skill doesn't exist. */
async function hashOf(folder: string): Promise<string | null> {
  if (!(await isFolder(folder))) return null;
  const hash = createHash("sha256");
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
  for (const file of files.sort()) {
    const bytes = await readFile(file);
    hash.update(`${file.slice(folder.length)}\0${bytes.length}\0`).update(bytes);
  }
  return hash.digest("hex");
}

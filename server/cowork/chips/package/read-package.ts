/*
 * Turns a chip package on disk into checked, in-memory text, or into a problem the author can
 * read. Both exported functions settle which real path the package must have, then hand over to
 * `readPackage`, which takes the manifest first and the skill folder second. The checks throw
 * `ChipPackageProblem`, and `answer` turns that into a result at the outer edge. Entries are
 * listed before they are read, so that the later read can notice a file that was swapped in
 * between.
 */
import type { Stats } from "node:fs";
import { lstat, realpath } from "node:fs/promises";
import { join } from "node:path";
import { BUILD_YOUR_OWN, type DraftPackage } from "../../../../common/cowork/build-your-own.js";
import { type ChipPackage, PACKAGE_MAX_BYTES, SKILL_FILE } from "../../../../common/cowork/chip-package.js";
import { parseJson } from "../../../../common/json.js";
import { errorCode } from "../../../lib/file-error.js";
import { mapInParallel } from "../../../store/trust/map-in-parallel.js";
import { listSkillFiles } from "./list-skill-files.js";
import { parseChipManifest } from "./parse-manifest.js";
import { CHANGED_PROBLEM, ChipPackageProblem, LINK_PROBLEM, readPinnedFile } from "./read-pinned-file.js";

const NOT_WRITTEN = "The Agent hasn't written a chip package yet.";
const NO_PACKAGE = "There is no chip package at that folder.";

/** Reading a file takes several short calls, so we read more files in parallel than usual. */
const READS_AT_ONCE = 16;

/**
 * Reads the package in a run's workspace. The agent may still be writing it, so this returns its problems instead of
 * throwing them.
 */
export function readDraftPackage(workspace: string | null): Promise<DraftPackage> {
  return answer(async () => {
    if (!workspace) throw new ChipPackageProblem(NOT_WRITTEN);
    try {
      const top = await realpath(workspace);
      // `lstat` follows links in parent folders, so `output` needs its own check; `readPackage`
      // only looks at `chip` and what is below it.
      await checkFolder(join(workspace, "output"), NOT_WRITTEN);
      // Only the workspace's own path is resolved. Links above the workspace are therefore fine,
      // while one at `output` or `chip` makes the real path differ from this one.
      const packageFolder = join(top, "output", "chip");
      const pkg = await readPackage(join(workspace, "output", "chip"), packageFolder, NOT_WRITTEN);
      if (pkg.id !== BUILD_YOUR_OWN) return pkg;
    } catch (error) {
      // A folder that vanishes midway also counts as not written here, so `answer` reports a
      // change for drafts only on ENOTDIR or when a pinned read fails.
      throw errorCode(error) === "ENOENT" ? new ChipPackageProblem(NOT_WRITTEN) : error;
    }
    throw new ChipPackageProblem(`The chip id "${BUILD_YOUR_OWN}" is taken. Ask the Agent to pick another.`);
  });
}

export function readChipPackageAt(folder: string): Promise<DraftPackage> {
  return answer(async () => {
    // Must come before `realpath`, which would follow a link and would fail with ENOENT on a
    // missing folder, giving the wrong message.
    await checkFolder(folder, NO_PACKAGE);
    return readPackage(folder, await realpath(folder), NO_PACKAGE);
  });
}

async function answer(read: () => Promise<ChipPackage>): Promise<DraftPackage> {
  try {
    return { ok: true, pkg: await read() };
  } catch (error) {
    if (error instanceof ChipPackageProblem) return { ok: false, problem: error.message };
    // These errors mean that a file or folder was removed or replaced while we read the package.
    if (!["ENOENT", "ENOTDIR"].includes(errorCode(error) ?? "")) throw error;
    return { ok: false, problem: CHANGED_PROBLEM };
  }
}

/**
 * Reads and checks a package. `packageFolder` is the path that `folder` must have after all links are resolved.
 * `missing` is the error message if there is no such folder.
 */
async function readPackage(folder: string, packageFolder: string, missing: string): Promise<ChipPackage> {
  await checkFolder(folder, missing);
  const file = join(folder, "chip.json");
  const listed = await checkManifestFile(file);
  if ((await realpath(folder)) !== packageFolder) throw new ChipPackageProblem(LINK_PROBLEM);
  const text = decode(await readPinnedFile(file, listed, packageFolder, "chip.json"), "chip.json");
  const value = parseJson(text);
  // JSON has no `undefined`, so this value can only mean a failed parse. A file containing `null`
  // goes on to the manifest check.
  if (value === undefined) throw new ChipPackageProblem("chip.json isn't valid JSON.");
  const { id, label, family, description, tools, dependsOn, sample } = parseChipManifest(value);

  const skill = join(folder, "skill");
  const skillFolder = join(packageFolder, "skill");
  await checkFolder(skill, "The chip package has no skill folder.");
  if ((await realpath(skill)) !== skillFolder) throw new ChipPackageProblem(LINK_PROBLEM);
  const entries = await listSkillFiles(skill, listed.size);
  if (!entries.some(({ path }) => path === SKILL_FILE)) {
    throw new ChipPackageProblem("The skill folder has no SKILL.md file.");
  }
  const files = await mapInParallel(entries, READS_AT_ONCE, async ({ path, stats }) => {
    const name = `"${path}"`;
    return { path, content: decode(await readPinnedFile(join(skill, path), stats, skillFolder, name), name) };
  });
  // A file with only spaces or line breaks counts as empty too, because `trim` leaves "".
  if (!files.find(({ path }) => path === SKILL_FILE)?.content.trim()) {
    throw new ChipPackageProblem("SKILL.md is empty.");
  }
  return { id, label, family, description, tools, dependsOn, sample, files };
}

async function checkManifestFile(path: string): Promise<Stats> {
  const stats = await entryAt(path);
  if (!stats) throw new ChipPackageProblem("The chip package has no chip.json file.");
  // Comes before the `isFile` check, because `lstat` reports a link as not a file and the author
  // would get the vaguer message.
  if (stats.isSymbolicLink()) throw new ChipPackageProblem(LINK_PROBLEM);
  if (!stats.isFile()) {
    throw new ChipPackageProblem("chip.json isn't an ordinary file, so it can't be read.");
  }
  // A count above 1 means that the same file has another name somewhere, which `realpath` can't
  // reveal.
  if (stats.nlink > 1) throw new ChipPackageProblem("chip.json is linked to a file outside the package.");
  if (stats.size > PACKAGE_MAX_BYTES) throw new ChipPackageProblem("The chip package is bigger than 2 MB.");
  return stats;
}

async function checkFolder(path: string, missing: string): Promise<void> {
  const stats = await entryAt(path);
  if (stats?.isSymbolicLink()) throw new ChipPackageProblem(LINK_PROBLEM);
  if (!stats?.isDirectory()) throw new ChipPackageProblem(missing);
}

async function entryAt(path: string): Promise<Stats | null> {
  try {
    return await lstat(path);
  } catch (error) {
    if (["ENOENT", "ENOTDIR"].includes(errorCode(error) ?? "")) return null;
    throw error;
  }
}

/**
 * `fatal` makes invalid UTF-8 throw instead of turning into replacement characters, and
 * `ignoreBOM` keeps a leading byte order mark in the text. Sharing one decoder works because each
 * call decodes a whole file.
 */
const decoder = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });

function decode(bytes: Uint8Array, name: string): string {
  try {
    return decoder.decode(bytes);
  } catch {
    throw new ChipPackageProblem(
      `${name} isn't text, so it can't be part of a chip. Ask the Agent to leave it out.`,
    );
  }
}

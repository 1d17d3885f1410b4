import { lstat, mkdir, readdir, realpath } from "node:fs/promises";
import { join } from "node:path";
import { BLUEPRINTS_SUBDIR } from "../../../common/lab/files.js";
import { realPathOf } from "../../agents/git/refs.js";
import { entryExists } from "../../lib/file-there.js";
import { isInside } from "../../lib/paths-inside.js";
import { blueprintNames } from "./layout.js";
import { jsonOwnership, markdownOwnership } from "./ownership.js";

/** The reason, in one sentence, why a blueprint's files can't be written. */
export interface Refusal {
  ok: false;
  reason: string;
}

export function refuse(reason: string): Refusal {
  return { ok: false, reason };
}

/** The paths of a blueprint's files, which may not exist yet. */
export interface BlueprintFiles {
  ok: true;
  md: string;
  json: string;
  assetsDir: string;
}

/** Explains why we must not write to a folder in the repository. Null if we may, or if it doesn't exist. */
export async function checkBlueprintDir(root: string, dir: string): Promise<string | null> {
  const stats = await lstat(dir).catch(() => null);
  if (!stats) return null;
  if (stats.isSymbolicLink()) return `${dir} is a symlink; refusing to sync through it`;
  const real = (path: string) => realpath(path).catch(() => null);
  const [top, realDir] = await Promise.all([real(root), real(dir)]);
  const isWithin = top && realDir && realDir !== top && isInside(realDir, top);
  return isWithin ? null : `${dir} resolves outside the linked directory`;
}

/**
 * Creates the folder for blueprints in `target`, unless it exists. Returns null if we may write to it, otherwise the
 * reason why not. `failure` is the reason if the folder can't be created.
 */
export async function createBlueprintsDir(target: string, failure: string): Promise<string | null> {
  const dir = join(target, BLUEPRINTS_SUBDIR);
  if (!(await entryExists(dir))) {
    const [top, real] = await Promise.all([realPathOf(target), realPathOf(dir)]);
    if (!isInside(real, top)) return `${dir} resolves outside the linked directory`;
    try {
      await mkdir(dir, { recursive: true });
    } catch {
      return failure;
    }
  }
  return checkBlueprintDir(target, dir);
}

/**
 * Returns the paths for a blueprint's files in a folder. Refuses if there are files at these paths that aren't the
 * blueprint's own. A refusal has changed nothing except that the folder for blueprints may have been created.
 */
export async function openBlueprintFiles(
  target: string,
  { id, slug }: { id: string; slug: string },
): Promise<BlueprintFiles | Refusal> {
  const dir = join(target, BLUEPRINTS_SUBDIR);
  const problem = await createBlueprintsDir(target, `Could not create the blueprints directory: ${dir}`);
  if (problem) return refuse(problem);
  const names = blueprintNames(slug);
  const [md, json, assetsDir] = [join(dir, names.md), join(dir, names.json), join(dir, names.assetsDir)];
  if ((await markdownOwnership(md)) === "foreign") {
    return refuse(`${md} exists and was not generated from a blueprint`);
  }
  const proof = await jsonOwnership(json, id);
  if (proof === "foreign") {
    return refuse(
      `${json} exists and belongs to a different blueprint (or was not generated from a blueprint)`,
    );
  }
  const blocked = await checkBlueprintDir(target, assetsDir);
  if (blocked) return refuse(blocked);
  if (!(await areImagesOurs(assetsDir, proof === "ours"))) {
    return refuse(`${assetsDir} exists and was not generated from a blueprint`);
  }
  return { ok: true, md, json, assetsDir };
}

/** Matches the names of images that an interrupted sync may have left behind before it wrote the JSON file. */
const LEFTOVER_IMAGE = /^(?:root|[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})\.png(?:\.tmp)?$/;

/** Whether the folder of images belongs to this blueprint. Each sync empties it, so this must be certain. */
async function areImagesOurs(assetsDir: string, isProven: boolean): Promise<boolean> {
  const stats = await lstat(assetsDir).catch(() => null);
  if (!stats) return true;
  if (!stats.isDirectory()) return false;
  if (isProven) return true;
  const entries = await readdir(assetsDir, { withFileTypes: true }).catch(() => null);
  return entries?.every((entry) => entry.isFile() && LEFTOVER_IMAGE.test(entry.name)) ?? false;
}

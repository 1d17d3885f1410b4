import { readdir } from "node:fs/promises";
import { dirname, join, relative, resolve } from "node:path";
import { BLUEPRINTS_SUBDIR } from "../../../common/lab/files.js";
import type { Blueprint } from "../../../common/records/blueprint.js";
import { mainCheckoutOf } from "../../agents/git/main-checkout.js";
import { realPathOf } from "../../agents/git/refs.js";
import { entryExists } from "../../lib/file-there.js";
import { foldersUpwards, isInside } from "../../lib/paths-inside.js";
import { blueprintNames, legacyNames } from "../repository/layout.js";
import { hasGeneratedMarker } from "../repository/ownership.js";
import type { LabInfo } from "./lab-texts.js";

/** The fields of a blueprint that are needed to find its files and to describe it to an agent. */
export type LabRecord = Pick<Blueprint, "id" | "name" | "linkedDir" | "syncSlug" | "stack">;

/** The folder itself and ten folders above it. */
const FOLDERS_SEARCHED = 11;

/** Returns the Lab documents in a folder, or in the nearest folder above it that has some. */
export async function findLabFiles(folder: string): Promise<string[]> {
  for (const current of foldersUpwards(resolve(folder)).slice(0, FOLDERS_SEARCHED)) {
    const found = await labFilesIn(current);
    if (found.length > 0) return found;
  }
  return [];
}

async function labFilesIn(folder: string): Promise<string[]> {
  const list = async (dir: string, names: RegExp) => {
    const entries = await readdir(dir).catch(() => []);
    return entries
      .filter((name) => names.test(name))
      .sort()
      .map((name) => join(dir, name));
  };
  const groups = await Promise.all([
    // Skip names with control characters. The path is typed into an agent's terminal, where these characters would act
    // as key presses.
    list(join(folder, BLUEPRINTS_SUBDIR), /^\P{Cc}+\.md$/u),
    list(folder, /^SYSTEM-DESIGN(?:-[a-z0-9-]+)?\.md$/),
  ]);
  const paths = groups.flat();
  const areGenerated = await Promise.all(paths.map(hasGeneratedMarker));
  return paths.filter((_, index) => areGenerated[index]);
}

/**
 * Describes Lab documents for an agent. `id` and `name` are null if a document doesn't belong to exactly one blueprint
 * in the library.
 */
export async function labsForFiles(
  files: readonly string[],
  blueprints: readonly LabRecord[],
  folder: string,
): Promise<LabInfo[]> {
  const documents = (await Promise.all(blueprints.map(documentsOf))).flat();
  const documentAt = (path: string) => {
    const found = documents.filter((document) => document.path === path);
    return found.length > 1 ? null : found[0];
  };
  return Promise.all(
    files.map(async (file) => {
      const path = resolve(file);
      const mdRelPath = relative(folder, path);
      const real = await realPathOf(path);
      let document = documentAt(real);
      if (document === undefined) {
        // In a worktree, look for the document's path in the main checkout, because blueprints are linked to that.
        const counterpart = await mainCheckoutOf(real);
        document = counterpart === null ? null : documentAt(counterpart);
      }
      if (!document) return { id: null, name: null, mdRelPath, jsonRelPath: null, stack: "" };
      const { id, name, stack } = document.blueprint;
      const jsonRelPath = relative(folder, join(dirname(path), document.json));
      return { id, name, mdRelPath, jsonRelPath, stack };
    }),
  );
}

interface LabDocument {
  blueprint: LabRecord;
  path: string;
  /** The name of the JSON file next to the document. */
  json: string;
}

async function documentsOf(blueprint: LabRecord): Promise<LabDocument[]> {
  const { syncSlug, linkedDir } = blueprint;
  if (!syncSlug) return [];
  const [current, legacy] = [blueprintNames(syncSlug), legacyNames(syncSlug)];
  const paths = [join(linkedDir, BLUEPRINTS_SUBDIR, current.md), join(linkedDir, legacy.md)];
  const [path = "", legacyPath = ""] = await Promise.all(paths.map(realPathOf));
  return [
    { blueprint, path, json: current.json },
    { blueprint, path: legacyPath, json: legacy.json },
  ];
}

/**
 * Returns the blueprints that describe a repository or a folder in it. Leaves out those without a `syncSlug`, because
 * they have no files yet. `rel` is the described folder's path in the repository.
 */
export async function labsInRepo<Lab extends LabRecord>(
  blueprints: readonly Lab[],
  repository: string,
): Promise<{ lab: Lab; rel: string }[]> {
  const top = await realPathOf(repository);
  const synced = blueprints.filter(({ syncSlug }) => syncSlug);
  const folders = await Promise.all(synced.map(({ linkedDir }) => realPathOf(linkedDir)));
  return synced.flatMap((lab, index) => {
    const folder = folders[index];
    return folder !== undefined && isInside(folder, top) ? [{ lab, rel: relative(top, folder) }] : [];
  });
}

/**
 * Returns the repository's Labs whose files exist in an agent's folder. That folder must be a checkout of the
 * repository.
 */
export async function findLabsForWorktree(
  blueprints: readonly LabRecord[],
  repository: string,
  folder: string,
): Promise<LabInfo[]> {
  const labs = await labsInRepo(blueprints, repository);
  const found = labs.map(async ({ lab: { id, name, stack, syncSlug }, rel }) => {
    const { md, json } = blueprintNames(syncSlug ?? "");
    const [mdRelPath, jsonRelPath] = [join(rel, BLUEPRINTS_SUBDIR, md), join(rel, BLUEPRINTS_SUBDIR, json)];
    return (await entryExists(join(folder, mdRelPath))) ? [{ id, name, mdRelPath, jsonRelPath, stack }] : [];
  });
  return (await Promise.all(found)).flat();
}

import { readdir, rename } from "node:fs/promises";
import { join } from "node:path";
import { isObject } from "../../../common/json.js";
import { assertBoardFits } from "../../../common/lab/check-board.js";
import { BLUEPRINTS_SUBDIR } from "../../../common/lab/files.js";
import { uniqueBlueprintSlug } from "../../../common/lab/slug.js";
import { type Blueprint, blueprintSchema } from "../../../common/records/blueprint.js";
import { realPathOf } from "../../agents/git/refs.js";
import { entryExists } from "../../lib/file-there.js";
import { errorMessage } from "../../lib/log.js";
import { findRepository } from "../../store/trust/git-scan/git-folders.js";
import type { BlueprintStore } from "../store/blueprint-store.js";
import { createBlueprintsDir } from "./blueprints-folder.js";
import { blueprintNames } from "./layout.js";
import {
  findLegacySets,
  type LegacyBlueprint,
  type LegacySet,
  readLegacySet,
  type SkippedFile,
} from "./legacy-sets.js";

export interface ConvertedBlueprint {
  slug: string;
  name: string;
  /** Whether the blueprint was added to the library. */
  imported: boolean;
}

export interface ConversionResult {
  converted: ConvertedBlueprint[];
  skipped: SkippedFile[];
}

type Library = Pick<BlueprintStore, "adopt" | "get" | "list">;

/**
 * Moves a folder's blueprints from the old file layout to the current one, and adds missing ones to the library.
 * Ignores worktrees, because a Lab would still be linked to the worktree after that was removed.
 */
export async function convertLegacyBlueprints(dir: string, store: Library): Promise<ConversionResult> {
  const result: ConversionResult = { converted: [], skipped: [] };
  const sets = findLegacySets(await readdir(dir).catch(() => []));
  if (sets.length === 0 || (await isLinkedWorktree(dir))) return result;
  const taken = new Set(sets.flatMap(({ slug }) => slug ?? []));
  for (const set of sets) {
    const converted = await convertSet(dir, store, set, taken, result.skipped);
    if (converted) result.converted.push(converted);
  }
  return result;
}

async function isLinkedWorktree(dir: string): Promise<boolean> {
  const { folders } = await findRepository(await realPathOf(dir));
  return folders !== null && folders.gitDir !== folders.commonDir;
}

async function convertSet(
  dir: string,
  store: Library,
  set: LegacySet,
  taken: Set<string>,
  skipped: SkippedFile[],
): Promise<ConvertedBlueprint | null> {
  const legacy = await readLegacySet(dir, set, skipped);
  if (!legacy) return null;
  const { id, name, files } = legacy;
  const skip = (file: string, reason: string) => {
    skipped.push({ file, reason });
    return null;
  };

  const known = await store.get(id);
  // Prefer the slug that the library already has, for example from an interrupted conversion.
  const slug = set.slug ?? known?.syncSlug ?? (await freeSlug(name, store, taken));
  taken.add(slug);
  const problem = await createBlueprintsDir(dir, `Could not create ${BLUEPRINTS_SUBDIR}`);
  if (problem) return skip(set.names.json, problem);

  const names = blueprintNames(slug);
  const moves = files.map(({ from, kind }) => ({ from, to: join(BLUEPRINTS_SUBDIR, names[kind]) }));
  const areTaken = await Promise.all(moves.map(({ to }) => entryExists(join(dir, to))));
  if (areTaken.includes(true)) {
    for (const { from, to } of moves.filter((_, index) => areTaken[index])) {
      skip(from, `${to} already exists; left in place rather than overwriting it`);
    }
    return null;
  }

  let imported = false;
  if (!known) {
    const blueprint = toBlueprint(legacy, dir, slug);
    if (!blueprint) return skip(set.names.json, "Its blueprint data could not be read");
    try {
      imported = (await store.adopt(blueprint)).adopted;
    } catch (error) {
      return skip(set.names.json, errorMessage(error) || "Could not import the blueprint");
    }
  }
  for (const { from, to } of moves) {
    try {
      await rename(join(dir, from), join(dir, to));
    } catch {
      skip(from, `Could not move it into ${BLUEPRINTS_SUBDIR}`);
      // Stop here, so that the JSON file stays with the files that couldn't be moved. It is moved last, because it
      // proves that the others are ours.
      return imported ? { slug, name, imported } : null;
    }
  }
  return { slug, name, imported };
}

async function freeSlug(name: string, store: Library, taken: Set<string>): Promise<string> {
  for (const { syncSlug } of await store.list()) if (syncSlug) taken.add(syncSlug);
  return uniqueBlueprintSlug(name, taken);
}

/**
 * Converts an old file to a blueprint. Since the file may come from outside, its boards must pass the same checks as
 * any saved board. Null if they don't.
 */
function toBlueprint({ design, id, name }: LegacyBlueprint, dir: string, slug: string): Blueprint | null {
  const { stack, boards, customTypes } = design;
  // Refuse this name, because the schema would silently drop the board.
  if (isObject(boards) && Object.hasOwn(boards, "__proto__")) return null;
  const now = new Date().toISOString();
  const { data } = blueprintSchema.safeParse({
    id,
    name,
    linkedDir: dir,
    stack,
    boards,
    customTypes,
    syncSlug: slug,
    createdAt: now,
    updatedAt: now,
  });
  if (!data) return null;
  try {
    for (const [key, board] of Object.entries(data.boards)) assertBoardFits(data.boards, key, board);
    return data;
  } catch {
    return null;
  }
}

import { readdir, readFile } from "node:fs/promises";
import { generateUniqueCardId } from "../../../common/records/card-id.js";
import { isMissing } from "../../lib/file-error.js";
import { getProjectBoardPath, getProjectSessionsPath, getProjectsDir } from "../paths.js";

/**
 * A card's id also names its terminal, worktree and files, which all projects of a machine share. So it has
 * to be new to each of their boards and sessions.
 */
export async function drawCardId(draw = generateUniqueCardId): Promise<string> {
  const files = await filesWithCardIds();
  for (const taken = new Set<string>(); ; ) {
    const id = draw(taken);
    if (!(await anyHolds(files, id))) return id;
    taken.add(id);
  }
}

async function filesWithCardIds(): Promise<string[]> {
  try {
    const slugs = await readdir(getProjectsDir());
    return slugs.flatMap((slug) => [getProjectBoardPath(slug), getProjectSessionsPath(slug)]);
  } catch (error) {
    if (isMissing(error)) return [];
    throw error;
  }
}

async function anyHolds(files: readonly string[], id: string): Promise<boolean> {
  for (const file of files) if (await holds(file, `"${id}"`)) return true;
  return false;
}

/** Looks at the bytes: parsing the boards of all projects would take far longer than making the card. */
async function holds(path: string, quotedId: string): Promise<boolean> {
  // A file that can't be read belongs to another project, and must not keep cards from being made here.
  const bytes = await readFile(path).catch(() => null);
  return bytes?.includes(quotedId) ?? false;
}

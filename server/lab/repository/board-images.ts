/*
 * Makes a blueprint's image folder match a given list of board images. Each source is read in full
 * and then replaces its target, and only after all of them are written is the rest of the folder
 * deleted. A refusal on the way therefore deletes nothing, but images written before it stay.
 * Because of the deletion, the caller must first establish that the folder belongs to the
 * blueprint, as `openBlueprintFiles` does.
 */
import { mkdir, readdir, rm } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { MAX_BOARD_IMAGE_BYTES } from "../../../common/lab/limits.js";
import { replaceFile } from "../../lib/atomic-write.js";
import { isMissing } from "../../lib/file-error.js";
import { readPinnedFile } from "../../lib/pinned-file.js";
import { type Refusal, refuse } from "./blueprints-folder.js";
import { boardImageName } from "./layout.js";

/** An image that the page has uploaded for a board. */
export interface BoardImage {
  boardKey: string;
  sourcePath: string;
}

export interface WrittenImages {
  ok: true;
  wrote: string[];
  warnings: string[];
}

/** Writes the images to a folder, and removes everything else from it. */
export async function writeBoardImages(
  assetsDir: string,
  images: readonly BoardImage[],
): Promise<WrittenImages | Refusal> {
  const folder = resolve(assetsDir);
  try {
    await mkdir(folder, { recursive: true });
  } catch {
    return refuse(`Could not create the assets directory: ${folder}`);
  }
  const wrote: string[] = [];
  for (const { boardKey, sourcePath } of images) {
    const target = join(folder, boardImageName(boardKey));
    // A key with a path separator could lead elsewhere: "../x" gives a target beside the folder.
    // The comparison relies on `folder` being absolute and normalized.
    if (dirname(target) !== folder)
      return refuse(`Refusing to write outside the assets directory: ${target}`);
    let picture: Buffer;
    try {
      picture = await readPinnedFile(sourcePath, MAX_BOARD_IMAGE_BYTES);
    } catch (error) {
      const problem = isMissing(error) ? "is missing" : "could not be read";
      return refuse(`Image source ${problem}: ${sourcePath}`);
    }
    try {
      await replaceFile(target, picture, { mode: 0o644 });
    } catch {
      return refuse(`Could not write the board image: ${target}`);
    }
    wrote.push(target);
  }
  // An empty list of images empties the folder. Failed pruning is only a warning, since the images
  // are already written.
  return { ok: true, wrote, warnings: await removeOthers(folder, wrote) };
}

async function removeOthers(folder: string, kept: readonly string[]): Promise<string[]> {
  try {
    for (const name of await readdir(folder)) {
      const path = join(folder, name);
      if (!kept.includes(path)) await rm(path, { recursive: true, force: true });
    }
    return [];
  } catch {
    return [`Could not prune stale images from ${folder}`];
  }
}

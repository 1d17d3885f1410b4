import { realpath } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isInside } from "../../../lib/paths-inside.js";
import { type ListedFile, PinnedFileError, readPinnedFile as readPinned } from "../../../lib/pinned-file.js";

/** A problem with a package. Its message is for the package's author. */
export class ChipPackageProblem extends Error {
  override name = "ChipPackageProblem";
}

export const LINK_PROBLEM = "The chip package contains a link to another place, so it can't be used.";
export const CHANGED_PROBLEM =
  "The chip package changed while it was being read. Ask the Agent to finish writing it, then try again.";

/**
 * Reads a file of a package and checks that it is still the one that was listed. `root` is the real path of the folder
 * that must contain it, `label` the file's name in messages.
 */
export async function readPinnedFile(
  path: string,
  listed: ListedFile,
  root: string,
  label: string,
): Promise<Buffer> {
  const folder = await realpath(dirname(path));
  if (!isInside(folder, root)) throw new ChipPackageProblem(LINK_PROBLEM);
  try {
    return await readPinned(join(folder, basename(path)), listed.size, {
      listed,
      isAlone: true,
      isRealPath: true,
    });
  } catch (error) {
    if (!(error instanceof PinnedFileError)) throw error;
    if (error.problem === "link") throw new ChipPackageProblem(LINK_PROBLEM);
    if (error.problem === "named-twice") {
      throw new ChipPackageProblem(`${label} is linked to a file outside the package.`);
    }
    throw new ChipPackageProblem(CHANGED_PROBLEM);
  }
}

import { isFolder } from "../../lib/file-there.js";
import { holdsContent, moveFolder } from "./folders.js";

/** Moves the folder with the blueprints, which used to be called designs, unless the new folder is already in use. */
export async function moveDesignsToBlueprints(designs: string, blueprints: string): Promise<void> {
  if (!(await isFolder(designs))) return;
  // Ignore `tmp-images`, because it only contains pictures of blueprints that were never saved.
  if (await holdsContent(blueprints, ["tmp-images"])) return;
  await moveFolder(designs, blueprints, "blueprint directory");
}

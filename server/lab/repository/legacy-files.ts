import { lstat, rm } from "node:fs/promises";
import { join } from "node:path";
import type { Blueprint } from "../../../common/records/blueprint.js";
import type { BlueprintNames } from "./layout.js";
import { jsonOwnership, markdownOwnership } from "./ownership.js";

/**
 * Removes a blueprint's files in the old layout. Returns a sentence for each file that couldn't be removed or isn't
 * ours. The JSON file proves that the others are ours, so it is removed last, and stays if one of them couldn't be
 * removed.
 */
export async function removeLegacyBlueprintFiles(
  { id, linkedDir }: Pick<Blueprint, "id" | "linkedDir">,
  { md, json, assetsDir }: BlueprintNames,
): Promise<string[]> {
  const [proof, document] = await Promise.all([
    jsonOwnership(join(linkedDir, json), id),
    markdownOwnership(join(linkedDir, md)),
  ]);
  const notes: string[] = [];
  if (proof === "foreign") notes.push(`Left ${json} in place: it was not generated for this blueprint`);
  if (document === "foreign") notes.push(`Left ${md} in place: it does not carry the voxbury marker`);
  if (proof !== "ours") {
    if (document === "ours")
      notes.push(`Left ${md} in place: ${json} does not prove it belongs to this blueprint`);
    return notes;
  }

  const failures: string[] = [];
  const remove = async (name: string) => {
    const removal = rm(join(linkedDir, name), { recursive: name === assetsDir, force: true });
    await removal.catch(() => failures.push(`Could not remove legacy ${name}`));
  };
  if (document === "ours") await remove(md);
  if (assetsDir) {
    const pictures = await lstat(join(linkedDir, assetsDir)).catch(() => null);
    if (pictures?.isDirectory()) await remove(assetsDir);
    else if (pictures) notes.push(`Left ${assetsDir} in place: it is not a regular directory`);
  }
  if (failures.length === 0) await remove(json);
  return [...notes, ...failures];
}

import { taskIdFromLabel } from "../../../common/worktree-label.js";
import { entryExists } from "../../lib/file-there.js";
import { clearSyncedFiles, conflictsDir } from "../memory/clear-synced-files.js";
import { forgetPlaced } from "../memory/placed-files.js";
import { findMentionedFiles } from "./find-mentioned-files.js";
import { keepFiles } from "./keep-files.js";
import { moveToRemoved, scheduleDeletion } from "./removed-worktrees.js";
import { contentOf, openFilesOf } from "./worktree-content.js";

/**
 * Removes the folder around a card's worktrees, unless it still contains worktrees or files of the user. Returns their
 * paths in that case.
 */
export async function removeEmptyCardFolder(cardFolder: string): Promise<string[]> {
  if (!(await entryExists(cardFolder))) return [];
  const content = await contentOf(cardFolder, { mentionedFiles: await findMentionedFiles(cardFolder) });
  const left = openFilesOf(content);
  if (left.length > 0) return left;
  const cardId = taskIdFromLabel(cardFolder);
  await clearSyncedFiles(cardFolder, cardId);
  await keepFiles(cardFolder, content.copies, conflictsDir(cardId), (copy) => copy.replaceAll("/", "__"));
  await scheduleDeletion(await moveToRemoved(cardFolder, cardId), cardId, content.ignored);
  await forgetPlaced(cardFolder);
  return [];
}

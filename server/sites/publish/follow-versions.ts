import { TRASH_COLUMN } from "../../../common/records/columns.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { isDesignRepoHere, withDesignRepo } from "../repo/design-repo.js";
import { isOfOtherRepo } from "../repo/other-repo.js";
import { dnaRepoDir, readDesignAt } from "../repo/repo-designs.js";
import { versionFields } from "./settle-design.js";

/**
 * Once a design's record is this old, its version counts as published. A newer record may still be removed, because it
 * is written before the upload, which can fail.
 */
const SETTLED_MS = 10 * 60_000;

/**
 * Updates cards after colleagues have published newer versions from the studio. Otherwise the cards would miss the
 * client's comments on those versions. The colleague's machine can't do it, because a card may exist only on this
 * machine's board.
 */
export async function followVersions(
  board: Pick<ProjectBoard, "getCards" | "updateCard">,
  now = Date.now(),
): Promise<void> {
  const cards = (await board.getCards()).filter(
    ({ columnId, previewUrl, dnaRepoPath, dnaRepoUrl }) =>
      columnId !== TRASH_COLUMN && previewUrl && dnaRepoPath && !isOfOtherRepo(dnaRepoUrl),
  );
  if (cards.length === 0 || !(await isDesignRepoHere())) return;
  // Continue even if the clone can't be updated, because it may already contain versions that the cards lack.
  await withDesignRepo(async () => undefined).catch(() => undefined);
  for (const { id, previewVersion = 0, dnaRepoPath = "" } of cards) {
    const design = await readDesignAt(dnaRepoDir(), dnaRepoPath);
    if (design?.sourceCardId !== id) continue;
    const { version, previewUrl: url, updatedAt: publishedAt, client: clientSlug } = design;
    if (!version || version <= previewVersion || !url || !publishedAt) continue;
    if (now - Date.parse(publishedAt) >= SETTLED_MS)
      await board.updateCard(id, versionFields({ url, version, publishedAt, clientSlug }));
  }
}

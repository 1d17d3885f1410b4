import { TRASH_COLUMN } from "../../../common/records/columns.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { isDesignRepoHere, withDesignRepo } from "../repo/design-repo.js";
import { isOfOtherRepo } from "../repo/other-repo.js";
import { dnaRepoDir, readDesignAt } from "../repo/repo-designs.js";
import { versionFields } from "./settle-design.js";

/** The record comes before the upload, and is taken back with one that fails. */
const SETTLED_MS = 10 * 60_000;

/**
 * Whoever publishes a design again in the studio may not have its card: that can lie on a board of this machine alone. So the
 * cards here learn of newer versions from the shared repository, and with them of what clients write there.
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
  // Without a line to GitHub, this machine's copy may still have something new.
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

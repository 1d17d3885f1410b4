import type { Card } from "../../../common/records/board.js";
import { getDesignDnaRepoDir } from "../../store/paths.js";
import { cloneGit } from "../repo/clone-git.js";
import { type CardPages, mergePublished, rememberPublished } from "./merge-site.js";
import { copyLastPush, copySharedBuild } from "./site-build.js";
import { commitAt, pushedRef, siteRef } from "./site-commits.js";

type PublishedCard = Pick<Card, "id" | "dnaRepoPath">;

/** Returns the text with which the name of a card's folder in the shared repository ends. */
export const folderMark = (cardId: string) => cardId.slice(0, 6);

export const isFolderOf = (cardId: string, repoPath: string | null | undefined) =>
  repoPath?.endsWith(`-${folderMark(cardId)}`) === true;

/**
 * Returns the folder into which a card has published; null if it hasn't. `dnaRepoPath` alone doesn't show that, because
 * an update card has another card's folder there until it publishes.
 */
export function ownFolderOf({ id, dnaRepoPath }: PublishedCard): string | null {
  return dnaRepoPath && isFolderOf(id, dnaRepoPath) ? dnaRepoPath : null;
}

/**
 * The git trees that the shared repository has: the pages in the site's folder, and those in the folder into which the
 * card publishes.
 */
interface SharedPages {
  site: string | null;
  ofCard: string | null;
}

/**
 * Merges into a card's branch what has changed in the shared repository: first in the card's own folder, where the
 * studio makes edits, then in the folder that is the site's source now.
 */
export async function mergeSharedChanges(
  pages: CardPages,
  card: PublishedCard,
  sitePath: string | null,
  read: <T>(task: (clone: string) => Promise<T>) => Promise<T>,
): Promise<SharedPages> {
  const repo = getDesignDnaRepoDir();
  const own = ownFolderOf(card);
  if (!own && !sitePath) return { site: null, ofCard: null };
  const [ofPush, ofSite] = [pushedRef(card.id), siteRef(card.id)];
  const isOneFolder = own !== null && own === sitePath;
  let [pushed, known] = [await commitAt(repo, ofPush), await commitAt(repo, ofSite)];
  const found = await read(async (clone) => ({
    site: sitePath && (await copySharedBuild(repo, clone, sitePath)),
    ofCard: own && !isOneFolder ? await copySharedBuild(repo, clone, own) : null,
    // If the card's last push wasn't recorded, look for it in the repository's history. Older versions didn't record
    // it.
    last: own && !pushed && !(isOneFolder && known) ? await copyLastPush(repo, clone, own) : null,
  }));
  const note = async (ref: string, commit: string) => {
    await cloneGit(repo, ["update-ref", ref, commit]);
    return commit;
  };
  if (found.last) pushed = await rememberPublished(pages, ofPush, found.last);
  else if (!pushed && isOneFolder && known) pushed = await note(ofPush, known);
  if (!known && pushed) known = await note(ofSite, pushed);

  if (found.ofCard) await mergePublished(pages, { tree: found.ofCard, notes: [ofPush] });
  if (found.site)
    await mergePublished(pages, { tree: found.site, notes: isOneFolder ? [ofPush, ofSite] : [ofSite] });
  return found;
}

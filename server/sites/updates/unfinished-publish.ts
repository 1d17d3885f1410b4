import { assertPlainName } from "../../lib/plain-name.js";
import { getDesignDnaRepoDir } from "../../store/paths.js";
import { cloneGit, cloneGitLine } from "../repo/clone-git.js";
import type { SitePublish } from "./site-publish.js";

/**
 * Versions that are live, but whose card and lists may not be up to date yet. Each has a ref with the card's id, the
 * client and the number, at the commit of its pages. If a server is killed right after an upload, the ref remains.
 */
const refsOf = (cardId: string) => `refs/plenara/untold/${assertPlainName(cardId, "card id")}`;

type Publish = Pick<SitePublish, "card" | "commit">;

/** Never throws, because the version is already live. */
export async function recordUnfinishedPublish(
  { card, commit }: Publish,
  slug: string,
  version: number,
): Promise<void> {
  const ref = `${refsOf(card.id)}/${slug}/${version}`;
  if (commit) await cloneGit(getDesignDnaRepoDir(), ["update-ref", ref, commit], { check: false });
}

/**
 * Returns the number under which these same pages are already live. Publishing them again continues with that version.
 */
export async function findUnfinishedVersion(
  { card, commit }: Publish,
  slug: string,
): Promise<number | undefined> {
  if (!commit) return undefined;
  const refs = await listRefs([`--points-at=${commit}`, `${refsOf(card.id)}/${slug}`]);
  return Number(refs.at(-1)?.split("/").at(-1)) || undefined;
}

/** Never throws. */
export async function forgetUnfinishedPublishes({ card, commit }: Publish): Promise<void> {
  if (!commit) return;
  for (const ref of await listRefs([refsOf(card.id)]))
    await cloneGit(getDesignDnaRepoDir(), ["update-ref", "-d", ref], { check: false });
}

async function listRefs(which: readonly string[]): Promise<string[]> {
  const args = ["for-each-ref", "--format=%(refname)", ...which];
  const refs = await cloneGitLine(getDesignDnaRepoDir(), args, { check: false });
  return refs.split("\n").filter(Boolean);
}

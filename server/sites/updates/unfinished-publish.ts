import { assertPlainName } from "../../lib/plain-name.js";
import { getDesignDnaRepoDir } from "../../store/paths.js";
import { cloneGit, cloneGitLine } from "../repo/clone-git.js";
import type { SitePublish } from "./site-publish.js";

/**
 * Returns the prefix of the refs for a card's unfinished publishes. Their versions are live, but the card and the lists
 * may not be up to date yet, for example because a server was killed. Each ref ends with the client and the version,
 * and points at the commit of the pages.
 */
const refsOf = (cardId: string) => `refs/plenara/untold/${assertPlainName(cardId, "card id")}`;

type Publish = Pick<SitePublish, "card" | "commit">;

/** Records a version that is live, until its card and the lists are up to date. Never throws. */
export async function recordUnfinishedPublish(
  { card, commit }: Publish,
  slug: string,
  version: number,
): Promise<void> {
  const ref = `${refsOf(card.id)}/${slug}/${version}`;
  if (commit) await cloneGit(getDesignDnaRepoDir(), ["update-ref", ref, commit], { check: false });
}

/**
 * Returns the version under which these same pages are already live, so that publishing them again continues with it.
 * Undefined if there is none.
 */
export async function findUnfinishedVersion(
  { card, commit }: Publish,
  slug: string,
): Promise<number | undefined> {
  if (!commit) return undefined;
  const refs = await listRefs([`--points-at=${commit}`, `${refsOf(card.id)}/${slug}`]);
  return Number(refs.at(-1)?.split("/").at(-1)) || undefined;
}

/** Call this once the card and the lists are up to date. Never throws. */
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

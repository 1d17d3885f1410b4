import { assertPlainName } from "../../lib/plain-name.js";
import { getDesignDnaRepoDir } from "../../store/paths.js";
import { cloneGit, cloneGitLine } from "../repo/clone-git.js";
import type { SitePublish } from "./site-publish.js";

/**
 * Versions that are live, and of which not everybody knows yet: by card, name and number, with the commit of their pages.
 * A server that is killed right after an upload leaves one.
 */
const refsOf = (cardId: string) => `refs/plenara/untold/${assertPlainName(cardId, "card id")}`;

type Publish = Pick<SitePublish, "card" | "commit">;

/** Never fails: the version is live. */
export async function noteUntold({ card, commit }: Publish, slug: string, version: number): Promise<void> {
  const ref = `${refsOf(card.id)}/${slug}/${version}`;
  if (commit) await cloneGit(getDesignDnaRepoDir(), ["update-ref", ref, commit], { check: false });
}

/** The number under which these same pages are live already. Who publishes them again goes on with it. */
export async function findUntold({ card, commit }: Publish, slug: string): Promise<number | undefined> {
  if (!commit) return undefined;
  const refs = await listRefs([`--points-at=${commit}`, `${refsOf(card.id)}/${slug}`]);
  return Number(refs.at(-1)?.split("/").at(-1)) || undefined;
}

/** Never fails either. */
export async function forgetUntold({ card, commit }: Publish): Promise<void> {
  if (!commit) return;
  for (const ref of await listRefs([refsOf(card.id)]))
    await cloneGit(getDesignDnaRepoDir(), ["update-ref", "-d", ref], { check: false });
}

async function listRefs(which: readonly string[]): Promise<string[]> {
  const args = ["for-each-ref", "--format=%(refname)", ...which];
  const refs = await cloneGitLine(getDesignDnaRepoDir(), args, { check: false });
  return refs.split("\n").filter(Boolean);
}

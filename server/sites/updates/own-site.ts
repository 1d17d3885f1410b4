import { randomUUID } from "node:crypto";
import { cp, mkdir, mkdtemp, readdir, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { IGNORED_DESIGN_DIRS } from "../../../common/designs/file-rules.js";
import { branchForWorktree } from "../../../common/worktree-label.js";
import { resolvesInside } from "../../agents/git/inside.js";
import { gitRun } from "../../agents/git/run-git.js";
import { ENDPOINTS } from "../../lib/endpoints.js";
import { assertPlainName } from "../../lib/plain-name.js";
import { assertFolderTrusted } from "../../store/trust/folder-trust.js";
import { isOnGitHub, listedRepo, repoUrl, withoutLogins } from "../registry/repo-address.js";
import type { SiteSource } from "../registry/site-source.js";
import { cloneGit, cloneGitLine, networkFailure, remoteGit } from "../repo/clone-git.js";
import { findBuild } from "./find-build.js";
import { type CardPages, mergePublished, rememberPublished } from "./merge-site.js";
import { keepBytes, siteRef } from "./site-commits.js";

type OwnSource = Extract<SiteSource, { kind: "own" }>;

interface OwnSite {
  /** The commit in the site's repository that has these pages. */
  commit: string;
  tree: string;
  folder: string;
}

/** Returns the ref that keeps the commit of the site's repository from which a card continues. */
export const ownRef = (cardId: string) => `refs/plenara/own/${assertPlainName(cardId, "card id")}`;

/**
 * Fetches a site from its own repository. With a card, prefers the card's branch there, because another machine may
 * have started the card.
 */
export async function fetchOwnSite(repo: string, source: OwnSource, cardId?: string): Promise<OwnSite> {
  await keepBytes(repo);
  const branch = cardId && `refs/heads/${branchForWorktree(cardId)}`;
  const commit = (branch && (await fetchRef(repo, source, branch))) || (await fetchRef(repo, source, "HEAD"));
  if (!commit) throw withoutPages(source);
  return siteAt(repo, commit, source);
}

async function siteAt(repo: string, commit: string, source: OwnSource): Promise<OwnSite> {
  const build = await findBuild(repo, commit, source.repoPath);
  if (!build) throw withoutPages(source);
  return { commit, tree: build.tree, folder: build.folder };
}

const withoutPages = ({ repo, repoPath }: OwnSource) =>
  new Error(`${withoutLogins(repo)} has no ${repoPath} directory. Fix the site's path in the registry.`);

/** Fetches a ref of the site's repository and returns its commit. Null if there is no such ref. */
async function fetchRef(
  repo: string,
  { repo: site }: OwnSource,
  ref: string,
  depth: readonly string[] = ["--depth", "1"],
): Promise<string | null> {
  const url = repoUrl(site);
  const kept = `refs/plenara/fetched/${randomUUID()}`;
  const args = ["fetch", "--quiet", "--no-tags", ...depth, "--", url, `+${ref}:${kept}`];
  const fetched = await remoteGit(repo, args, { isGitHub: isOnGitHub(url) });
  if (!fetched.ok) {
    if (/couldn't find remote ref/i.test(fetched.stderr)) return null;
    throw new Error(`Failed to fetch ${withoutLogins(site)}: ${withoutLogins(networkFailure(fetched))}`);
  }
  const commit = await cloneGitLine(repo, ["rev-parse", kept]);
  // Delete this ref, because the caller keeps the commit with its own ref. Until then, git doesn't delete the commit,
  // because it is new.
  await cloneGit(repo, ["update-ref", "-d", kept]);
  return commit;
}

export interface OwnPush {
  branch: string;
  /** The branch's address, as the user sees it. */
  address: string;
}

/**
 * Pushes a card's pages to a branch of the site's repository. Null if the pages haven't changed and there is no such
 * branch. Doesn't use the live branch, because some hosts deploy that at once.
 */
export async function pushOwnSite(
  repo: string,
  source: OwnSource,
  card: { id: string; title: string },
  pages: CardPages,
): Promise<OwnPush | null> {
  const dir = join(pages.checkout, pages.folder);
  await keepBytes(repo);
  const known = await cloneGitLine(repo, ["rev-parse", "--verify", "--quiet", ownRef(card.id)], {
    check: false,
  });
  const build = known ? await findBuild(repo, known, source.repoPath) : null;
  const base = build ? { ...build, commit: known } : await fetchOwnSite(repo, source, card.id);
  let commit = await commitPages(repo, base, card, dir);
  const branch = branchForWorktree(card.id);
  const url = repoUrl(source.repo);
  // Fetch the whole history, because a merge has to find the common commit.
  const there = await fetchRef(repo, source, `refs/heads/${branch}`, []);
  if (commit !== base.commit) {
    let joined = there ? await mergeWithBranch(repo, commit, there) : commit;
    if (there && !joined) {
      const theirs = await siteAt(repo, there, source);
      // This throws until the card's agent has merged the branch's changes into the card's pages.
      await mergePublished(pages, { tree: theirs.tree, notes: [siteRef(card.id)] });
      commit = joined = await commitPages(repo, theirs, card, dir);
    }
    const args = ["push", "--quiet", "--", url, `${joined}:refs/heads/${branch}`];
    const pushed = await remoteGit(repo, args, { isGitHub: isOnGitHub(url) });
    if (!pushed.ok) {
      const reason = withoutLogins(networkFailure(pushed));
      throw new Error(`The change did not reach ${withoutLogins(source.repo)}: ${reason}`);
    }
    // Record the commit without what others have added to the branch. The card's pages lack that, and the next publish
    // would otherwise remove it again.
    await cloneGit(repo, ["update-ref", ownRef(card.id), commit]);
    await rememberPublished(pages, siteRef(card.id), (await siteAt(repo, commit, source)).tree);
  } else if (!there) return null;
  const name = listedRepo(source.repo);
  const address = isOnGitHub(url)
    ? `https://${ENDPOINTS.githubHost}/${name}/tree/${branch}`
    : `${name}#${branch}`;
  return { branch, address };
}

/**
 * Commits a card's pages on top of the site's commit, and returns the new commit. Uses a temporary checkout, so that
 * the site's ignore rules decide which files belong to it, and not the user's.
 */
function commitPages(
  repo: string,
  { commit, folder }: OwnSite,
  { id, title }: { id: string; title: string },
  pages: string,
): Promise<string> {
  return withCheckout(repo, commit, async (checkout) => {
    const target = join(checkout, folder);
    if (!(await resolvesInside(checkout, target)))
      throw new Error(`${folder} leads out of the site's repository.`);
    await replacePages(target, pages);
    const kept = [...IGNORED_DESIGN_DIRS].map((name) => `:(exclude,glob)**/${name}/**`);
    const add = ["-c", "core.excludesFile=/dev/null", "add", "-A", "--", ".", ...kept];
    await gitRun(checkout, add, { check: true });
    const { code } = await cloneGit(checkout, ["diff", "--cached", "--quiet"], { check: false });
    if (code === 0) return commit;
    await assertFolderTrusted(checkout, "git");
    await cloneGit(checkout, ["commit", "--quiet", "-m", `${title}\n\nCard ${id} of Plenara`]);
    return cloneGitLine(checkout, ["rev-parse", "HEAD"]);
  });
}

/**
 * Merges a card's change with what others have added to its branch, such as a correction or the newest main. Null if
 * both have changed the same part.
 */
function mergeWithBranch(repo: string, commit: string, there: string): Promise<string | null> {
  return withCheckout(repo, commit, async (checkout) => {
    await assertFolderTrusted(checkout, "git");
    const { code } = await cloneGit(checkout, ["merge", "--quiet", "--no-edit", "--ff", there], {
      check: false,
    });
    return code === 0 ? cloneGitLine(checkout, ["rev-parse", "HEAD"]) : null;
  });
}

/** Runs a task in a temporary checkout that is on no branch. */
export async function withCheckout<T>(
  repo: string,
  commit: string,
  task: (checkout: string) => Promise<T>,
): Promise<T> {
  const tempFolder = await mkdtemp(join(tmpdir(), "plenara-site-"));
  const checkout = join(tempFolder, "site");
  try {
    await gitRun(repo, ["worktree", "add", "--quiet", "--detach", checkout, commit], { check: true });
    return await task(checkout);
  } finally {
    await gitRun(repo, ["worktree", "remove", "--force", checkout]).catch(() => undefined);
    await rm(tempFolder, { recursive: true, force: true });
  }
}

/** Replaces the site's pages. Folders that never belong to a site are neither deleted nor copied. */
async function replacePages(target: string, pages: string): Promise<void> {
  await mkdir(target, { recursive: true });
  const isPage = (name: string) => !IGNORED_DESIGN_DIRS.has(name.toLowerCase());
  // Read the names as bytes, otherwise a page whose name isn't in UTF-8 would stay next to its renamed copy.
  for (const name of await readdir(target, { encoding: "buffer" }))
    if (isPage(name.toString()))
      await rm(Buffer.concat([Buffer.from(`${target}/`), name]), { recursive: true, force: true });
  for (const name of (await readdir(pages)).filter(isPage))
    await cp(join(pages, name), join(target, name), { recursive: true, verbatimSymlinks: true });
}

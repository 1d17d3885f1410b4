import { relative } from "node:path";
import { appendCardNote } from "../../../common/card-note.js";
import { parseDesignRepoPath } from "../../../common/designs/repo-path.js";
import type { DnaPushResult } from "../../../common/designs/sync-failure.js";
import type { Card } from "../../../common/records/board.js";
import type { DeployedSite } from "../../../common/records/deployed-site.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import type { AgentsContext } from "../../agents/context.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { errorMessage, logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { CardChanges } from "../../store/board/board-store.js";
import { requireCloud } from "../../store/cloud/require-cloud.js";
import { getDesignDnaRepoDir, getDesignRepoDir } from "../../store/paths.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import { deployedSites } from "../registry/deployed-sites.js";
import { findRegisteredRow, siteSource } from "../registry/site-source.js";
import { cloneGit, cloneGitLine } from "../repo/clone-git.js";
import { withDesignRepo } from "../repo/design-repo.js";
import { hasDesignDnaFiles } from "../repo/dna-files.js";
import { failureOf, type PushedDesign } from "../repo/push-design.js";
import { dnaRepo } from "../repo/repo-name.js";
import { findBuild } from "./find-build.js";
import { isFolderOf, mergeSharedChanges, ownFolderOf } from "./merge-shared-changes.js";
import { type CardPages, commitCardPages, rememberPublished } from "./merge-site.js";
import { pushOwnSite } from "./own-site.js";
import { copyTree } from "./site-build.js";
import { publishedRef, pushedRef, siteRef } from "./site-commits.js";
import { siteRepoReadiness } from "./site-readiness.js";

interface Preview {
  slug: string;
  project: ProjectMeta;
  card: Readonly<Card>;
  /** The card's own checkout. Null if the files aren't in one. */
  checkout: string | null;
  /** The folder that is published. */
  dir: string;
}

/**
 * A folder of the shared repository, and the git tree that it had when its changes were merged into the card's pages.
 */
interface SharedFolder {
  repoPath: string;
  tree: string | null;
}

/** The state of a card's site when a publish started. */
export interface SitePublish extends Preview {
  /** Whether the publish also pushes the design to the shared repository. */
  isInRepo: boolean;
  /** Whether the list of sites says that the site is live. */
  isLive: boolean;
  /** The card's own pages. Null if the card has no checkout, or isn't in the project for designs. */
  pages: CardPages | null;
  /** The commit of these pages that is published. */
  commit: string | null;
  /** The folder with the site's source. Null if the shared repository doesn't have it. */
  before: SharedFolder | null;
  /**
   * The folder into which the card itself has published before. Null if there is none, or if it is the same as in
   * `before`.
   */
  ownBefore: SharedFolder | null;
  /**
   * Whether this is a publish from the studio. That publishes a folder as it is, without merging what others have
   * changed on the site.
   */
  isFromStudio?: boolean;
  /** The commit that records what the card has pushed. Set once its pages are online. */
  pushed?: string;
  /** The fields that the card gets after its change was pushed to a branch of the site's own repository. */
  own: CardChanges | null;
}

const refuse = (sentence: string) => new RpcError("PRECONDITION_FAILED", sentence);

/**
 * The first step of publishing a card: finds out where its design belongs. If the site has its own repository, pushes
 * the change to a branch there.
 */
export async function beginSitePublish(ctx: AgentsContext, preview: Preview): Promise<SitePublish> {
  const { card, project, checkout, dir } = preview;
  const row = await registeredSite(ctx, card);
  const source = row && siteSource(row, dnaRepo() ?? null);
  const isDesignProject = project.repoPath === getDesignDnaRepoDir();
  const pages = isDesignProject && checkout ? { checkout, folder: relative(checkout, dir) } : null;
  const commit = pages && (await commitPublished(pages));
  const isLive = row?.status === "deployed";
  const publish = { ...preview, isLive, pages, commit, before: null, ownBefore: null, own: null };

  if (source?.kind === "own") {
    const own = pages && (await pushToOwnRepo(ctx, preview, pages, source));
    const reason = !pages && (await hasDesignDnaFiles(dir)) && (await siteRepoReadiness(dir));
    if (reason) throw refuse(reason);
    // Read the commit again, because the push may have merged the changes of others into the pages.
    const published = pages && (await cloneGitLine(pages.checkout, ["rev-parse", "HEAD"]));
    return { ...publish, commit: published, isInRepo: false, own };
  }
  // Cards for designs are always pushed, whatever their agents have written next to the pages, because such a card can
  // only be closed once its design is in the shared repository.
  const isInRepo = isDesignProject || Boolean(card.siteId) || (await hasDesignDnaFiles(dir));
  if (!row || !source) return { ...publish, isInRepo };
  if (!pages) assertLastPublisher(row, card);
  return { ...publish, isInRepo, before: { repoPath: source.repoPath, tree: null } };
}

/** Commits the pages, so that a retry publishes exactly these and not what the agent has written since. */
async function commitPublished(pages: CardPages): Promise<string> {
  try {
    return await commitCardPages(pages);
  } catch (error) {
    if (error instanceof FolderNotTrustedError || error instanceof RpcError) throw error;
    throw refuse(errorMessage(error));
  }
}

/**
 * The second step, for designs in the shared repository: merges what others have published for the site into the card's
 * pages. Returns the reason if the repository can't be read; otherwise null.
 */
export async function mergeSiteChanges(publish: SitePublish): Promise<PushedDesign | null> {
  const { pages, before, card } = publish;
  const own = pages && ownFolderOf(card);
  if (!pages || (!before && !own)) return null;
  try {
    const read = <T>(task: (dir: string) => Promise<T>) => withDesignRepo(({ dir }) => task(dir));
    const { site, ofCard } = await mergeSharedChanges(pages, card, before?.repoPath ?? null, read);
    if (before) before.tree = site;
    if (own && own !== before?.repoPath) publish.ownBefore = { repoPath: own, tree: ofCard };
    publish.commit = await cloneGitLine(pages.checkout, ["rev-parse", "HEAD"]);
    return null;
  } catch (error) {
    if (error instanceof RpcError) throw error;
    return { pushed: false, repoPath: before?.repoPath ?? own ?? "", ...failureOf(error) };
  }
}

/**
 * Returns the row of a card's site. Null if the card has no site, or if there is no team cloud. Throws if the list
 * can't be read.
 */
export async function registeredSite(
  ctx: AgentsContext,
  { siteId }: Readonly<Card>,
): Promise<DeployedSite | null> {
  if (!siteId || !ctx.getCloudConfig()) return null;
  try {
    const sites = await deployedSites(requireCloud(ctx)).list();
    return sites.find(({ id }) => id === siteId) ?? null;
  } catch (error) {
    throw refuse(
      `This card is linked to a registered site, but the registry could not be read, so there is no way to tell where its source belongs: ${errorMessage(error)}`,
    );
  }
}

/**
 * Throws if another card has changed the site since. A card of another project has no common commit with those changes,
 * so they can't be merged.
 */
function assertLastPublisher({ name, repoPath }: DeployedSite, { id, dnaRepoPath }: Readonly<Card>): void {
  if (!dnaRepoPath || repoPath === dnaRepoPath || isFolderOf(id, repoPath)) return;
  throw refuse(
    `${name} has been updated by another card since this one published it, and publishing would take that back. Start an update of the site instead.`,
  );
}

async function pushToOwnRepo(
  ctx: AgentsContext,
  { slug, card }: Preview,
  pages: CardPages,
  source: Parameters<typeof pushOwnSite>[1],
): Promise<CardChanges | null> {
  try {
    const push = await pushOwnSite(getDesignDnaRepoDir(), source, card, pages);
    if (!push) return null;
    const note = `This change is on the branch ${push.branch} of the site's own repository (${push.address}). Merge it there before the site goes live.`;
    const now = new Date();
    const board = await ctx.getBoardManager(slug);
    await board.changeNotes(card.id, (notes) =>
      notes.includes(push.address) ? notes : appendCardNote(notes, note, now),
    );
    return { dnaRepoUrl: push.address, dnaSyncFailure: null };
  } catch (error) {
    if (error instanceof FolderNotTrustedError || error instanceof RpcError) throw error;
    throw refuse(errorMessage(error));
  }
}

const CHANGED = "the site was changed while this was being published; publish again";

/**
 * Throws if the site has changed since it was merged. Call this before copying a design into the shared repository,
 * because that replaces what is there.
 */
export async function assertSiteUnchanged({ before, ownBefore }: SitePublish, clone: string): Promise<void> {
  for (const folder of [before, ownBefore])
    if (folder?.tree && (await treeAt(clone, folder.repoPath)) !== folder.tree) throw new Error(CHANGED);
}

async function treeAt(clone: string, repoPath: string): Promise<string | null> {
  return (await findBuild(clone, "HEAD", repoPath))?.tree ?? null;
}

/**
 * Records which commit is online, and which version of the card's pages the shared repository has. Call this once the
 * pages have been uploaded.
 */
export async function recordUpload(publish: SitePublish, push: PushedDesign | null): Promise<void> {
  const { pages, commit, card } = publish;
  if (!pages || !commit) return;
  const repo = getDesignDnaRepoDir();
  await cloneGit(repo, ["update-ref", publishedRef(card.id), commit]);
  if (!push?.pushed || !push.tree) return;
  await copyTree(repo, getDesignRepoDir(), push.tree);
  publish.pushed = await rememberPublished(pages, pushedRef(card.id), push.tree);
}

/** Records that the card's branch contains the newest state of the site, which is what the card has just published. */
async function recordSiteState({ card, pushed }: SitePublish): Promise<void> {
  if (pushed) await cloneGit(getDesignDnaRepoDir(), ["update-ref", siteRef(card.id), pushed]);
}

/** Whether others have changed a site since this publish of it started. */
async function isPublishedSince(
  { repoPath, tree }: NonNullable<SitePublish["before"]>,
  row: DeployedSite,
  pushedTo: string,
): Promise<boolean> {
  if (row.repoPath?.trim() !== repoPath) return true;
  // If the card has pushed to this folder, the difference is its own change.
  if (!tree || repoPath === pushedTo) return false;
  return (await withDesignRepo(({ dir }) => treeAt(dir, repoPath))) !== tree;
}

const clientOf = (repoPath: string | null | undefined) => parseDesignRepoPath(repoPath?.trim() ?? "")?.client;

const CHANGED_BY_CARD =
  "The client's site does not have this version: another card has changed the site since. Publish the design's card to merge both versions.";

const settling = new KeyedQueue();

/**
 * The last step: updates the list of sites. Returns what the user should know if the site still has its old version;
 * otherwise null.
 */
export async function settleSitePublish(
  ctx: AgentsContext,
  publish: SitePublish,
  push: DnaPushResult | null,
  { title, clientSlug }: { title: string; clientSlug: string },
): Promise<string | null> {
  const { card, before, slug, isLive } = publish;
  const again = (reason: string) =>
    `This version did not reach the site: ${reason}. Publish again to bring it there.`;
  if (push && !push.pushed && isLive) return again(push.reason || "it is not in the shared repo");
  if (!push?.pushed || !push.repoPath || !ctx.getCloudConfig()) return null;
  const { repoPath } = push;
  const sites = deployedSites(requireCloud(ctx));
  return settling.run(card.siteId ?? repoPath, async () => {
    const rows = await sites.list().catch((error: unknown) => {
      if (!card.siteId) throw error;
      return errorMessage(error);
    });
    if (typeof rows === "string") return again(rows);
    const row = rows.find(({ id }) => id === card.siteId);
    const lastDeployedAt = new Date().toISOString();
    if (!row) {
      const findRow = (list: DeployedSite[]) => findRegisteredRow(list, { repoPath }, dnaRepo() ?? null);
      const known = findRow(rows);
      const made = { name: title, clientSlug, repoPath, platform: "static", status: "candidate" };
      // If creating the row fails, look for it before trying again, because only the answer may have been lost.
      const onceMore = async () => findRow(await sites.list())?.id ?? sites.create(made);
      const siteId = known?.id ?? (await sites.create(made).catch(onceMore));
      if (siteId) await (await ctx.getBoardManager(slug)).updateCard(card.id, { siteId });
      await recordSiteState(publish);
      return null;
    }
    if (before && (await isPublishedSince(before, row, repoPath)))
      return publish.isFromStudio ? CHANGED_BY_CARD : again("somebody else has published it meanwhile");
    const isThere = row.repoPath?.trim() === repoPath;
    try {
      // If the design was moved to another client, the next update must go to that client's address.
      const isMoved = !isThere && clientOf(repoPath) !== clientOf(row.repoPath);
      await sites.update(row.id, {
        ...(!isThere && { repoPath }),
        ...(isMoved && { clientSlug }),
        lastDeployedAt,
      });
    } catch (error) {
      if (!isThere) return again(errorMessage(error));
      logFailure("deployed-sites", `${row.id} keeps its old date`, error);
    }
    await recordSiteState(publish);
    return null;
  });
}

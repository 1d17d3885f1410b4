import { relative } from "node:path";
import { appendCardNote } from "../../../common/card-note.js";
import { placeOfRepoPath } from "../../../common/designs/repo-path.js";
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
import { isFolderOf, mergeSince, ownFolderOf } from "./merge-since.js";
import { type CardPages, commitCardPages, rememberPublished } from "./merge-site.js";
import { pushOwnSite } from "./own-site.js";
import { takeTree } from "./site-build.js";
import { publishedRef, pushedRef, siteRef } from "./site-commits.js";
import { siteRepoReadiness } from "./site-readiness.js";

interface Preview {
  slug: string;
  project: ProjectMeta;
  card: Readonly<Card>;
  /** The card's own checkout; null for files that are in none. */
  checkout: string | null;
  /** The folder that is published. */
  dir: string;
}

/** A folder of the shared repository, and what it held when it was merged. */
interface SharedFolder {
  repoPath: string;
  tree: string | null;
}

/** What the site of a card was when a publish of the card began. */
export interface SitePublish extends Preview {
  /** Whether the design goes into the repository that all designs share. */
  isInRepo: boolean;
  /** Whether clients' visitors see the site. */
  isLive: boolean;
  /** The card's own pages, for a card of the project in which designs are made. */
  pages: CardPages | null;
  /** The commit of these pages that is published. */
  commit: string | null;
  /** Where the site's source lay. */
  before: SharedFolder | null;
  /** Where the card had published before, if the site's source has moved from there. */
  ownBefore: SharedFolder | null;
  /** The studio publishes a folder as it is, without what others have made of the site. */
  isFromStudio?: boolean;
  /** What is noted of the card's push, once its pages are at their address. */
  pushed?: string;
  /** What the card has to know once its change is on a branch of the site's own repository. */
  own: CardChanges | null;
}

const refuse = (sentence: string) => new RpcError("PRECONDITION_FAILED", sentence);

/**
 * The first step of publishing a card: says where its design belongs. The change to a site with a repository of its own
 * goes onto a branch there.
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
    // What others have made of the site may have come into the pages.
    const published = pages && (await cloneGitLine(pages.checkout, ["rev-parse", "HEAD"]));
    return { ...publish, commit: published, isInRepo: false, own };
  }
  // A card of the designs can only be closed once its design is there, whatever its agent wrote beside the pages.
  const isInRepo = isDesignProject || Boolean(card.siteId) || (await hasDesignDnaFiles(dir));
  if (!row || !source) return { ...publish, isInRepo };
  if (!pages) assertLastPublisher(row, card);
  return { ...publish, isInRepo, before: { repoPath: source.repoPath, tree: null } };
}

/** What has to be repeated later takes this commit, and not what the agent has written since. */
async function commitPublished(pages: CardPages): Promise<string> {
  try {
    return await commitCardPages(pages);
  } catch (error) {
    if (error instanceof FolderNotTrustedError || error instanceof RpcError) throw error;
    throw refuse(errorMessage(error));
  }
}

/**
 * The second step, for a design that goes into the shared repository: what others have published for its site comes into
 * the card's pages. Gives why the repository can't be asked; null when all is well.
 */
export async function bringSite(publish: SitePublish): Promise<PushedDesign | null> {
  const { pages, before, card } = publish;
  const own = pages && ownFolderOf(card);
  if (!pages || (!before && !own)) return null;
  try {
    const read = <T>(task: (dir: string) => Promise<T>) => withDesignRepo(({ dir }) => task(dir));
    const { site, ofCard } = await mergeSince(pages, card, before?.repoPath ?? null, read);
    if (before) before.tree = site;
    if (own && own !== before?.repoPath) publish.ownBefore = { repoPath: own, tree: ofCard };
    publish.commit = await cloneGitLine(pages.checkout, ["rev-parse", "HEAD"]);
    return null;
  } catch (error) {
    if (error instanceof RpcError) throw error;
    return { pushed: false, repoPath: before?.repoPath ?? own ?? "", ...failureOf(error) };
  }
}

/** The row of a card's site. Refuses while the list can't be read. */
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

/** A card of another project has nothing in common with what others have made of its site. */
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

/** For the moment before a design is copied into the shared repository, where it replaces what it finds. */
export async function assertSiteUnchanged({ before, ownBefore }: SitePublish, clone: string): Promise<void> {
  for (const folder of [before, ownBefore])
    if (folder?.tree && (await treeAt(clone, folder.repoPath)) !== folder.tree) throw new Error(CHANGED);
}

async function treeAt(clone: string, repoPath: string): Promise<string | null> {
  return (await findBuild(clone, "HEAD", repoPath))?.tree ?? null;
}

/** Once the pages are at their address: notes what was published of the card, and what the repository has of it. */
export async function siteUploaded(publish: SitePublish, push: PushedDesign | null): Promise<void> {
  const { pages, commit, card } = publish;
  if (!pages || !commit) return;
  const repo = getDesignDnaRepoDir();
  await cloneGit(repo, ["update-ref", publishedRef(card.id), commit]);
  if (!push?.pushed || !push.tree) return;
  await takeTree(repo, getDesignRepoDir(), push.tree);
  publish.pushed = await rememberPublished(pages, pushedRef(card.id), push.tree);
}

/** From now on the site is what the card has published. */
async function noteSite({ card, pushed }: SitePublish): Promise<void> {
  if (pushed) await cloneGit(getDesignDnaRepoDir(), ["update-ref", siteRef(card.id), pushed]);
}

/** Whether somebody else has changed a site since a publish of it began. */
async function isPublishedSince(
  { repoPath, tree }: NonNullable<SitePublish["before"]>,
  row: DeployedSite,
  pushedTo: string,
): Promise<boolean> {
  if (row.repoPath?.trim() !== repoPath) return true;
  // There, the push itself has changed it.
  if (!tree || repoPath === pushedTo) return false;
  return (await withDesignRepo(({ dir }) => treeAt(dir, repoPath))) !== tree;
}

const clientOf = (repoPath: string | null | undefined) => placeOfRepoPath(repoPath?.trim() ?? "")?.client;

const CHANGED_BY_CARD =
  "The client's site does not have this version: another card has changed the site since. Publish the design's card to bring both together.";

const settling = new KeyedQueue();

/**
 * The last step: the list of sites names what was published. Gives what the user has to know when the site stays as it
 * was.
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
      // A row whose answer was lost is there by now.
      const onceMore = async () => findRow(await sites.list())?.id ?? sites.create(made);
      const siteId = known?.id ?? (await sites.create(made).catch(onceMore));
      if (siteId) await (await ctx.getBoardManager(slug)).updateCard(card.id, { siteId });
      await noteSite(publish);
      return null;
    }
    if (before && (await isPublishedSince(before, row, repoPath)))
      return publish.isFromStudio ? CHANGED_BY_CARD : again("somebody else has published it meanwhile");
    const isThere = row.repoPath?.trim() === repoPath;
    try {
      // Corrected from one client to another: the next update goes to the new one's address.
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
    await noteSite(publish);
    return null;
  });
}

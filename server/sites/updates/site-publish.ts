import { relative } from "node:path";
import { appendCardNote } from "../../../common/card-note.js";
import { withoutPalette } from "../../../common/designs/slugs.js";
import type { DnaPushResult } from "../../../common/designs/sync-failure.js";
import type { Card } from "../../../common/records/board.js";
import type { DeployedSite } from "../../../common/records/deployed-site.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import type { AgentsContext } from "../../agents/context.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { CardChanges } from "../../store/board/board-store.js";
import { requireCloud } from "../../store/cloud/require-cloud.js";
import { getDesignDnaRepoDir } from "../../store/paths.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import { deployedSites } from "../registry/deployed-sites.js";
import { findRegisteredRow, siteSource } from "../registry/site-source.js";
import { cloneGit } from "../repo/clone-git.js";
import { withClone, withDesignRepo } from "../repo/design-repo.js";
import { hasDesignDnaFiles } from "../repo/dna-files.js";
import { failureOf, type PushedDesign } from "../repo/push-design.js";
import { dnaRepo } from "../repo/repo-name.js";
import { findBuild } from "./find-build.js";
import { type CardPages, mergeSite, rememberPublished, trackedPages } from "./merge-site.js";
import { pushOwnSite } from "./own-site.js";
import { takeSharedBuild } from "./site-build.js";
import { commitAt, siteRef } from "./site-commits.js";
import { siteRepoReadiness } from "./site-readiness.js";

interface Preview {
  slug: string;
  project: ProjectMeta;
  card: Readonly<Card>;
  workspace: string;
  /** The folder that is published. */
  dir: string;
}

/** What the site of a card was when a publish of the card began. */
export interface SitePublish extends Preview {
  /** Whether the design goes into the repository that all designs share. */
  isInRepo: boolean;
  /** The card's own pages, for a card of the project in which designs are made. */
  pages: CardPages | null;
  /** Where the site's source lay in the shared repository, and what it was when it was merged. */
  before: { repoPath: string; tree: string | null } | null;
  /** What the card knew of the site before its push was taken for the site's new state. */
  knownBefore?: string | null;
  /** What the card has to know once its change is on a branch of the site's own repository. */
  own: CardChanges | null;
}

const refuse = (sentence: string) => new RpcError("PRECONDITION_FAILED", sentence);

/**
 * The first step of publishing a card: says where its design belongs. The change to a site with a repository of its own
 * goes onto a branch there.
 */
export async function beginSitePublish(ctx: AgentsContext, preview: Preview): Promise<SitePublish> {
  const { card, project, workspace, dir } = preview;
  const row = await registeredSite(ctx, card);
  const source = row && siteSource(row, dnaRepo() ?? null);
  const isDesignProject = project.repoPath === getDesignDnaRepoDir();
  const pages = isDesignProject ? { checkout: workspace, folder: relative(workspace, dir) } : null;
  const publish = { ...preview, pages, before: null, own: null };

  if (source?.kind === "own") {
    if (pages) await trackedPages(pages);
    const own = pages && (await pushToOwnRepo(ctx, preview, source));
    const reason = !pages && (await hasDesignDnaFiles(dir)) && (await siteRepoReadiness(dir));
    if (reason) throw refuse(reason);
    return { ...publish, isInRepo: false, own };
  }
  // A card of the designs can only be closed once its design is there, whatever its agent wrote beside the pages.
  const isInRepo = isDesignProject || Boolean(card.siteId) || (await hasDesignDnaFiles(dir));
  if (!row || !source) return { ...publish, isInRepo };
  if (!pages) assertLastPublisher(row, card);
  return { ...publish, isInRepo, before: { repoPath: source.repoPath, tree: null } };
}

/**
 * The second step, for a design that goes into the shared repository: what others have published for its site comes into
 * the card's pages. Gives why the repository can't be asked; null when all is well.
 */
export async function bringSite({ pages, before, card }: SitePublish): Promise<PushedDesign | null> {
  if (!pages || !before) return null;
  try {
    before.tree = await bringPublished(pages, card, before.repoPath);
    return null;
  } catch (error) {
    if (error instanceof RpcError) throw error;
    return { pushed: false, repoPath: before.repoPath, ...failureOf(error) };
  }
}

async function registeredSite(ctx: AgentsContext, { siteId }: Readonly<Card>): Promise<DeployedSite | null> {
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
  if (!dnaRepoPath || repoPath === dnaRepoPath || isOwnFolder(id, repoPath)) return;
  throw refuse(
    `${name} has been updated by another card since this one published it, and publishing would take that back. Start an update of the site instead.`,
  );
}

/** Each card publishes into a folder that is named after it. */
const isOwnFolder = (cardId: string, repoPath: string | null | undefined) =>
  repoPath?.endsWith(`-${cardId.slice(0, 6)}`) === true;

async function bringPublished(
  pages: CardPages,
  card: Readonly<Card>,
  repoPath: string,
): Promise<string | null> {
  const repo = getDesignDnaRepoDir();
  const [published, last] = await withDesignRepo(async ({ dir }) => {
    const tree = await takeSharedBuild(repo, dir, repoPath);
    // Cards that published before this was remembered have their last version in the repository.
    const last = card.dnaRepoPath;
    if (!last || !isOwnFolder(card.id, last) || (await commitAt(repo, siteRef(card.id)))) return [tree, null];
    return [tree, await takeSharedBuild(repo, dir, last)];
  });
  if (last) await rememberPublished(pages, card.id, last);
  await mergeSite(pages, card.id, published);
  return published;
}

async function pushToOwnRepo(
  ctx: AgentsContext,
  { slug, card, dir }: Preview,
  source: Parameters<typeof pushOwnSite>[1],
): Promise<CardChanges | null> {
  try {
    const push = await pushOwnSite(getDesignDnaRepoDir(), source, card, dir);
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

/** For the moment before a design is copied into the shared repository, whose folder may be the site's source. */
export async function assertSiteUnchanged({ before }: SitePublish, clone: string): Promise<void> {
  if (before?.tree && (await treeAt(clone, before.repoPath)) !== before.tree) throw new Error(CHANGED);
}

async function treeAt(clone: string, repoPath: string): Promise<string | null> {
  return (await findBuild(clone, "HEAD", repoPath))?.tree ?? null;
}

/** Where the list names the folder already that the design was pushed to, the push alone has changed the site. */
export async function sitePushed(publish: SitePublish, { repoPath }: DnaPushResult): Promise<void> {
  if (publish.before?.repoPath !== repoPath) return;
  publish.knownBefore = await commitAt(getDesignDnaRepoDir(), siteRef(publish.card.id));
  await remember(publish, repoPath);
}

async function remember({ pages, card }: SitePublish, repoPath: string): Promise<void> {
  if (!pages) return;
  const repo = getDesignDnaRepoDir();
  // It has just been pushed from here.
  const published = await withClone(({ dir }) => takeSharedBuild(repo, dir, repoPath));
  if (published) await rememberPublished(pages, card.id, published);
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

/** The site's new folder may lack what was pushed to the old one, and the next merge would take that as removed. */
async function forgetPush({ card, knownBefore }: SitePublish): Promise<void> {
  if (knownBefore) await cloneGit(getDesignDnaRepoDir(), ["update-ref", siteRef(card.id), knownBefore]);
}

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
  if (!push?.pushed || !push.repoPath || !ctx.getCloudConfig()) return null;
  const { card, before, slug } = publish;
  const { repoPath } = push;
  const sites = deployedSites(requireCloud(ctx));
  return settling.run(card.siteId ?? repoPath, async () => {
    const rows = await sites.list().catch((error: unknown) => {
      if (!card.siteId) throw error;
      return errorMessage(error);
    });
    const again = (reason: string) =>
      `This version did not reach the site: ${reason}. Publish again to bring it there.`;
    if (typeof rows === "string") return again(rows);
    const row = rows.find(({ id }) => id === card.siteId);
    const lastDeployedAt = new Date().toISOString();
    if (!row) {
      const known = findRegisteredRow(rows, { repoPath }, dnaRepo() ?? null);
      const name = withoutPalette(title);
      const made = { name, clientSlug, repoPath, platform: "static", status: "candidate" };
      const siteId = known?.id ?? (await sites.create(made));
      if (siteId) await (await ctx.getBoardManager(slug)).updateCard(card.id, { siteId });
      await remember(publish, repoPath);
      return null;
    }
    if (before && (await isPublishedSince(before, row, repoPath))) {
      await forgetPush(publish);
      return again("somebody else has published it meanwhile");
    }
    const isThere = before?.repoPath === repoPath;
    try {
      await sites.update(row.id, { ...(!isThere && { repoPath }), lastDeployedAt });
    } catch (error) {
      return again(errorMessage(error));
    }
    if (!isThere) await remember(publish, repoPath);
    return null;
  });
}

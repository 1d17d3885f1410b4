import { stat } from "node:fs/promises";
import { join } from "node:path";
import { cardDesign } from "../../../common/designs/card-design.js";
import { designOutputDir } from "../../../common/designs/slugs.js";
import { type DnaPushResult, LIVE_SITE_CODE } from "../../../common/designs/sync-failure.js";
import type { Card } from "../../../common/records/board.js";
import type { AgentsContext } from "../../agents/context.js";
import { getDesignDnaRepoDir } from "../../store/paths.js";
import { siteSource } from "../registry/site-source.js";
import { crawlPublishedSite } from "../repo/crawl-site.js";
import { isOfOtherRepo } from "../repo/other-repo.js";
import { failureOf, localOutputOf, type PushedDesign, pushDesignToDnaRepo } from "../repo/push-design.js";
import { recoverDesignFromPages } from "../repo/recover-design.js";
import { dnaRepo } from "../repo/repo-name.js";
import { withCheckout } from "../updates/own-site.js";
import { commitAt, publishedRef } from "../updates/site-commits.js";
import {
  assertSiteUnchanged,
  beginSitePublish,
  mergeSiteChanges,
  registeredSite,
  type SitePublish,
} from "../updates/site-publish.js";
import { listDesignRepoFiles } from "./design-files.js";
import { settleDesign } from "./settle-design.js";

export interface BringOptions {
  /**
   * Whether to rebuild the design from its published pages if this machine doesn't have its files. Automatic attempts
   * don't do that, because another machine may have the files, and those contain more. Defaults to yes.
   */
  mayCrawl?: boolean;
  crawl?: typeof crawlPublishedSite;
}

/**
 * Adds a design to the shared repository that was published without it. Uses the published version, because the agent's
 * later changes aren't public yet. Refuses if the design's site is live, because that site changes only when the user
 * publishes again. Returns errors as the result, and only throws if the user has to allow a folder first.
 */
export async function bringPublishedDesign(
  ctx: AgentsContext,
  { slug, cardId }: { slug: string; cardId: string },
  options: BringOptions = {},
): Promise<DnaPushResult> {
  const refuse = (reason: string, code: DnaPushResult["code"] = "no-output") => ({
    pushed: false,
    repoPath: "",
    reason,
    code,
  });
  const board = await ctx.getBoardManager(slug);
  const [project, card] = await Promise.all([ctx.registry.get(slug), board.getCard(cardId)]);
  if (!project || !card?.previewUrl) return refuse("it is not published");
  if (isOfOtherRepo(card.dnaRepoUrl)) return refuse(`it belongs to ${card.dnaRepoUrl}`);
  try {
    const row = await registeredSite(ctx, card);
    if (row && siteSource(row, dnaRepo() ?? null)?.kind === "own") return refuse(`it belongs to ${row.repo}`);
    if (row?.status === "deployed")
      return refuse("its site is live, and changes when the card is published again", LIVE_SITE_CODE);

    const { site, push } = await pushPublished({ ctx, slug, project, card }, options);
    if (!push.pushed) return push;
    const now = await board.getCard(cardId);
    // Leave the card as it is if it has been published again in the meantime, because the repository doesn't have that
    // version.
    if (now?.previewPublishedAt !== card.previewPublishedAt) return push;
    await settleDesign(ctx, { site, push, design: cardDesign(card) });
    return push;
  } catch (error) {
    return { pushed: false, repoPath: "", ...failureOf(error) };
  }
}

interface Published {
  ctx: AgentsContext;
  slug: string;
  project: SitePublish["project"];
  card: Readonly<Card>;
}

async function pushPublished(
  { ctx, ...published }: Published,
  { mayCrawl = true, crawl = crawlPublishedSite }: BringOptions,
): Promise<{ site: SitePublish; push: PushedDesign }> {
  const { project, card } = published;
  const { client, title } = cardDesign(card);
  const input = {
    cardId: card.id,
    clientSlug: client,
    title,
    outputDir: null,
    version: card.previewVersion ?? null,
    url: card.previewUrl ?? null,
  };
  const begin = (checkout: string | null, dir: string) =>
    beginSitePublish(ctx, { ...published, checkout, dir });
  const repo = getDesignDnaRepoDir();
  const commit = project.repoPath === repo ? await commitAt(repo, publishedRef(card.id)) : null;
  if (commit)
    return withCheckout(repo, commit, async (checkout) => {
      const dir = join(checkout, designOutputDir(card.dnaOutputSlug));
      const site = await begin(checkout, dir);
      const check = (clone: string) => assertSiteUnchanged(site, clone);
      const push =
        (await mergeSiteChanges(site)) ??
        (await pushDesignToDnaRepo({ ...input, outputDir: dir }, { check }));
      return { site, push };
    });

  // Older cards have no record of the commit that was published, so use their files if they haven't changed since.
  const folder = await localOutputOf(input, card.dnaOutputSlug);
  const site = await begin(null, folder ?? project.repoPath);
  if (folder && (await isUntouchedSince(folder, card.previewPublishedAt)))
    return { site, push: await pushDesignToDnaRepo({ ...input, outputDir: folder }) };
  if (folder || mayCrawl) return { site, push: await recoverDesignFromPages(input, crawl) };
  const reason = "its files are on another machine";
  return { site, push: { pushed: false, repoPath: "", reason, code: "no-output" } };
}

async function isUntouchedSince(folder: string, publishedAt: string | undefined): Promise<boolean> {
  if (!publishedAt) return false;
  const files = await listDesignRepoFiles(folder);
  const times = await Promise.all(files.map(async (file) => (await stat(join(folder, file))).mtimeMs));
  return times.every((time) => time <= Date.parse(publishedAt));
}

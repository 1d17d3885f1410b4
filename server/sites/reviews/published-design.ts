import type { Card } from "../../../common/records/board.js";
import type { AgentsContext } from "../../agents/context.js";
import { DESIGN_BASE_BRANCH } from "../../agents/git/refs.js";
import { logFailure } from "../../lib/log.js";
import { CloudError, isPermanentRefusal } from "../../store/cloud/cloud-error.js";
import { requireCloud } from "../../store/cloud/require-cloud.js";
import { getDesignDnaRepoDir } from "../../store/paths.js";
import { deployedSites } from "../registry/deployed-sites.js";
import { findRegisteredRow } from "../registry/site-source.js";
import { isOfOtherRepo } from "../repo/other-repo.js";
import { listRepoDesigns, type RepoDesign } from "../repo/repo-designs.js";
import { dnaRepo } from "../repo/repo-name.js";
import { readSharedRepo } from "../updates/site-build.js";

interface Reviewed {
  design_card_id?: string | null;
  page_url?: string | null;
}

/** What a card takes over from a published design, so that its pages come at its start, and go where they came from. */
export type PublishedPages = Pick<
  Card,
  "baseRef" | "skills" | "dnaRepoPath" | "siteId" | "previewTitle" | "previewClientSlug"
>;

/**
 * The pages of a design whose own card was deleted, or lies on a colleague's board: they are in the shared repository. Null
 * where there are none, or this machine can't get at them.
 */
export async function publishedPages(
  ctx: Pick<AgentsContext, "registry" | "getCloudConfig">,
  slug: string,
  reviewed: Reviewed,
): Promise<PublishedPages | null> {
  const project = await ctx.registry.get(slug);
  if (project?.repoPath !== getDesignDnaRepoDir() || !dnaRepo()) return null;
  try {
    const { designs } = await readSharedRepo((dir) => listRepoDesigns(dir));
    const design = designOf(reviewed, designs);
    if (!design) return null;
    const { repoPath, client, title } = design;
    const rows = await deployedSites(requireCloud(ctx)).list();
    const siteId = findRegisteredRow(rows, { repoPath }, dnaRepo() ?? null)?.id;
    return {
      baseRef: DESIGN_BASE_BRANCH,
      skills: ["dna"],
      dnaRepoPath: repoPath,
      previewTitle: title,
      previewClientSlug: client,
      ...(siteId && { siteId }),
    };
  } catch (error) {
    // A card that was made without its pages never gets them, so it waits for the cloud's answer.
    if (error instanceof CloudError && !isPermanentRefusal(error)) throw error;
    logFailure("reviews", `the pages of ${reviewed.page_url} could not be looked for`, error);
    return null;
  }
}

/** Newer versions of it have other addresses, so the card goes first. */
function designOf({ design_card_id, page_url }: Reviewed, designs: readonly RepoDesign[]) {
  // A site in a repository of its own has no pages here.
  const here = designs.filter(({ repo }) => !isOfOtherRepo(repo));
  const ofCard = here.filter(({ sourceCardId }) => sourceCardId && sourceCardId === design_card_id);
  const isPage = ({ previewUrl }: RepoDesign) => isPageOf(previewUrl, page_url);
  return ofCard.find(isPage) ?? ofCard[0] ?? here.find(isPage);
}

/** A preview and its review page can have different hosts. */
export function isPageOf(previewUrl: string | null | undefined, pageUrl: string | null | undefined): boolean {
  if (!previewUrl || !pageUrl || !URL.canParse(previewUrl) || !URL.canParse(pageUrl)) return false;
  const [preview, page] = [new URL(previewUrl), new URL(pageUrl)];
  const path = withSlash(preview.pathname);
  // Older versions had a host of their own.
  return path === "/" ? preview.host === page.host : withSlash(page.pathname).startsWith(path);
}

const withSlash = (path: string) => (path.endsWith("/") ? path : `${path}/`);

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

/**
 * What a card takes over from a published design, so that it starts with the design's pages and publishes them to the
 * same site.
 */
export type PublishedPages = Pick<
  Card,
  "baseRef" | "skills" | "dnaRepoPath" | "siteId" | "previewTitle" | "previewClientSlug"
>;

/**
 * Finds the pages of a design in the shared repository, for a design whose card was deleted or is on a colleague's
 * board. Null if there are none, or if this machine can't read them. Throws if the team cloud doesn't answer.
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
    // Throw if the cloud may answer later, because a card that is created without its pages never gets them.
    if (error instanceof CloudError && !isPermanentRefusal(error)) throw error;
    logFailure("reviews", `the pages of ${reviewed.page_url} could not be looked for`, error);
    return null;
  }
}

/** Finds the reviewed design. Looks for the card's id first, because newer versions have other addresses. */
function designOf({ design_card_id, page_url }: Reviewed, designs: readonly RepoDesign[]) {
  // Leave out sites with their own repository, because their pages are there.
  const here = designs.filter(({ repo }) => !isOfOtherRepo(repo));
  const ofCard = here.filter(({ sourceCardId }) => sourceCardId && sourceCardId === design_card_id);
  const isPage = ({ previewUrl }: RepoDesign) => isPageOf(previewUrl, page_url);
  return ofCard.find(isPage) ?? ofCard[0] ?? here.find(isPage);
}

/**
 * Whether a page belongs to a published version. Their hosts may differ, because the review page can have another one.
 */
export function isPageOf(previewUrl: string | null | undefined, pageUrl: string | null | undefined): boolean {
  if (!previewUrl || !pageUrl || !URL.canParse(previewUrl) || !URL.canParse(pageUrl)) return false;
  const [preview, page] = [new URL(previewUrl), new URL(pageUrl)];
  const path = withSlash(preview.pathname);
  // Older versions are at the top of their own host, so compare only the hosts for them.
  return path === "/" ? preview.host === page.host : withSlash(page.pathname).startsWith(path);
}

const withSlash = (path: string) => (path.endsWith("/") ? path : `${path}/`);

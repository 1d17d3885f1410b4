import type { Card } from "../../../common/records/board.js";
import type { DeployedSite } from "../../../common/records/deployed-site.js";
import type { SitesContext } from "../context.js";

export interface SiteUpdateRequest {
  title: string;
  /** Gives what the agent is told. The site lies in the worktree by then, in the folder of this name. */
  prompt(outputSlug: string, worktree: string): string | Promise<string>;
  /** The column by its id, or by its title; one that is missing is made. Else the backlog. */
  columnId?: string;
  columnTitle?: string;
  notes?: string;
  dangerouslySkipPermissions?: boolean;
}

export interface SiteUpdateCard {
  card: Readonly<Card>;
  worktreePath: string;
}

/** Makes a card whose agent changes a live website. It exists only with the site's pages in its worktree. */
export async function createSiteUpdateCard(
  _ctx: SitesContext,
  _slug: string,
  _site: DeployedSite,
  _request: SiteUpdateRequest,
): Promise<SiteUpdateCard> {
  throw new Error("not there yet");
}

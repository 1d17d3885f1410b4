export const SITE_STATUSES = ["candidate", "deployed", "retired"] as const;
export type SiteStatus = (typeof SITE_STATUSES)[number];

/** A client's website in the team's list. */
export interface DeployedSite {
  id: string;
  name: string;
  clientSlug?: string | null;
  /** Of the repository that has its source; blank where that is the one all designs share. */
  repo?: string | null;
  /** The site's folder in that repository, "." for all of it. */
  repoPath?: string | null;
  liveUrl?: string | null;
  /** One of `SITE_STATUSES`, unless a newer program has brought others. */
  status?: string | null;
  /** "wordpress" for an install of it; anything else is built from its source. */
  platform?: string | null;
  /** The entry of the WordPress sites that it is. */
  wpSiteId?: string | null;
  lastDeployedAt?: string | null;
}

/** What an edit of the list may change. An empty address clears it. */
export type SiteChanges = Partial<Omit<DeployedSite, "id">>;

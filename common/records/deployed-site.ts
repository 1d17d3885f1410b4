export const SITE_STATUSES = ["candidate", "deployed", "retired"] as const;
export type SiteStatus = (typeof SITE_STATUSES)[number];

/** A client's website in the team's list. */
export interface DeployedSite {
  id: string;
  name: string;
  clientSlug?: string | null;
  /** The repository with the site's source. Empty if the source is in the shared repository for all designs. */
  repo?: string | null;
  /** The site's folder in that repository. "." means the whole repository. */
  repoPath?: string | null;
  liveUrl?: string | null;
  /** One of `SITE_STATUSES`, unless a newer version has added others. */
  status?: string | null;
  /** "wordpress" for a WordPress site. Anything else is built from its source. */
  platform?: string | null;
  /** The id of the WordPress site, if it is one. */
  wpSiteId?: string | null;
  lastDeployedAt?: string | null;
}

/** The fields that a user can change in the list. An empty address removes the stored one. */
export type SiteChanges = Partial<Omit<DeployedSite, "id">>;

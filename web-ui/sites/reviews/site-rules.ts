import type { ReviewComment } from "../../../common/reviews/comment.js";
import type { ReviewSite } from "../../../common/reviews/site.js";
import type { ReviewThread } from "../../../common/reviews/threads.js";

/**
 * Returns the proposed name for a new project: the first part of the site's host name. Empty if the address is invalid.
 */
export function projectNameOf(address: string): string {
  const typed = address.trim().replace(/^https?:\/\//i, "");
  if (!hostOf(`https://${typed}`)) return "";
  // Uses the typed text, because a parsed address has "xn--mller-kva" instead of "müller".
  const host = typed.split(/[/?#]/)[0]?.split("@").at(-1) ?? "";
  return bareHost(host).split(/[.:]/)[0] ?? "";
}

/** Returns the host name in lower case and without "www.". Empty if the address is invalid. */
function hostOf(address: string): string {
  return URL.canParse(address) ? bareHost(new URL(address).hostname) : "";
}

const bareHost = (host: string) => host.toLowerCase().replace(/^www\./, "");

export interface SiteGroup {
  key: string;
  label: string;
  sites: ReviewSite[];
}

interface KnownSite {
  id: string;
  name: string;
  liveUrl?: string | null;
}

/** Groups review links by the website that they belong to. Links without a website come last. */
export function groupByWebsite(sites: readonly ReviewSite[], websites: readonly KnownSite[]): SiteGroup[] {
  const groups = new Map<string, SiteGroup>();
  const others: SiteGroup = { key: "", label: "Not linked to a site", sites: [] };
  for (const site of sites) {
    const host = bareHost(site.target_host);
    const website = host && websites.find(({ liveUrl }) => liveUrl && hostOf(liveUrl) === host);
    if (!website) {
      others.sites.push(site);
      continue;
    }
    const group = groups.get(website.id) ?? { key: website.id, label: website.name, sites: [] };
    group.sites.push(site);
    groups.set(website.id, group);
  }
  return [...groups.values(), ...(others.sites.length > 0 ? [others] : [])];
}

/**
 * Groups the requests on one site with their replies. Puts the newest request first, but keeps the order of the
 * replies.
 */
export function groupRequestsOnSite(comments: readonly ReviewComment[]): ReviewThread[] {
  const roots = comments.filter(({ thread_root_id }) => thread_root_id === null);
  const threads = new Map(roots.map(({ id }): [string, ReviewComment[]] => [id, []]));
  for (const comment of comments) threads.get(comment.thread_root_id ?? "")?.push(comment);
  return roots.map((root) => ({ root, replies: (root.id && threads.get(root.id)) || [] })).toReversed();
}

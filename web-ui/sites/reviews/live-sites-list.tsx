/*
 * Reads the live sites and shows them as rows, either in labelled sections or as one list. A
 * single query supplies the rows, the time at which they were read, and whether the organization
 * may use the feature at all. The form for a new link appears only once that answer is yes.
 */
import type { ReviewSite } from "../../../common/reviews/site.js";
import { ReadState } from "../../shell/read-state.js";
import { LiveSiteRow } from "./live-site-row.js";
import { NewReviewLinkForm } from "./new-review-link-form.js";
import type { SiteGroup } from "./site-rules.js";
import { useReviewSites } from "./use-review-sites.js";

interface LiveSitesListProps {
  onOpenSite: (siteId: string) => void;
  /** Groups the sites. If it is missing, they are shown as one list. */
  groupSites?: (sites: readonly ReviewSite[]) => SiteGroup[];
}

export function LiveSitesList({ onOpenSite, groupSites }: LiveSitesListProps) {
  const query = useReviewSites();
  const { data, dataUpdatedAt } = query;
  // Shared by the sections and the plain list, so that rows look and act the same in both.
  const rows = (sites: readonly ReviewSite[]) => (
    <ul className="divide-y divide-hairline">
      {sites.map((site) => (
        <li key={site.id}>
          <LiveSiteRow site={site} listedAt={dataUpdatedAt} onOpen={onOpenSite} />
        </li>
      ))}
    </ul>
  );
  return (
    <div className="flex flex-col gap-4">
      {data?.enabled && <NewReviewLinkForm />}
      <ReadState
        query={query}
        waiting="Loading live sites…"
        failure={(sentence) => `Could not load live sites. ${sentence}`}
      >
        {({ enabled, sites }) => {
          // This has to come before the check for an empty list. Otherwise an organization without
          // the feature would be told to use a form above that isn't rendered.
          if (!enabled) {
            return <p className="text-muted">Live-site review is not available for your organization.</p>;
          }
          if (sites.length === 0) {
            return <p className="text-muted">No live sites yet. Create a link above to start one.</p>;
          }
          // The fallback to one list applies only if `groupSites` is missing, because the optional
          // call then gives undefined.
          return (
            groupSites?.(sites).map(({ key, label, sites: members }) => (
              <section key={key} aria-label={label}>
                <h4 className="border-b border-hairline py-1.5 font-medium">{label}</h4>
                {rows(members)}
              </section>
            )) ?? rows(sites)
          );
        }}
      </ReadState>
    </div>
  );
}

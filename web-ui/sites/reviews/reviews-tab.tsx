/*
 * Shows the inbox of requests and, where reviews are enabled, the list of review links below it.
 * Both lists open a live site through the same `openSiteId` state, which makes `ListWithDetail`
 * show that site's detail until the user goes back. The polled list of sites provides the names
 * for the inbox as well as the site for the detail.
 */
import { useMemo, useRef, useState } from "react";
import { useKeptFocus } from "../../kit/kept-focus.js";
import { ListWithDetail } from "../../kit/list-with-detail.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { NavCountBadge } from "../../shell/nav-count-badge.js";
import { useClientNames } from "../../shell/publish/use-client-options.js";
import { openBoardCard } from "../../shell/window-events.js";
import { LiveSiteDetail } from "./live-site-detail.js";
import { LiveSitesList } from "./live-sites-list.js";
import { ReviewsInbox } from "./reviews-inbox.js";
import { groupByWebsite } from "./site-rules.js";
import { REVIEWS_POLL_MS, useReviewSites } from "./use-review-sites.js";

/** Shows clients' requests, and the links that clients use to make them. */
export function ReviewsTab() {
  // With `tabIndex={-1}`, code can focus this element, but the Tab key doesn't stop at it.
  const element = useRef<HTMLDivElement>(null);
  useKeptFocus(element);
  return (
    <div ref={element} tabIndex={-1} className="outline-none">
      <Reviews />
    </div>
  );
}

function Reviews() {
  // Only needed for grouping the links. Until it is loaded, all links are listed as not linked to
  // a site.
  const websites = rpc.coworker.listDeployedSites.useQuery(undefined, cloudRead).data;
  const sites = useReviewSites().data;
  const [openSiteId, openSite] = useState<string | null>(null);
  const clients = useClientNames();
  // Memoized, because the inbox filters and groups again whenever this object changes. While the
  // sites are loading, the map is empty.
  const names = useMemo(
    () => ({ sites: new Map(sites?.sites.map(({ id, name }): [string, string] => [id, name])), clients }),
    [sites, clients],
  );
  // Looked up again in each polled list, so the detail gets current data. It is undefined while
  // the list is loading or if the site is no longer in it, which is why the detail also gets the
  // ID.
  const site = sites?.sites.find(({ id }) => id === openSiteId);
  return (
    <ListWithDetail
      className="flex flex-col gap-8"
      detail={
        openSiteId === null ? null : (
          <LiveSiteDetail siteId={openSiteId} site={site} onBack={() => openSite(null)} />
        )
      }
    >
      <section aria-labelledby="review-requests" className="flex flex-col gap-2">
        <h3 id="review-requests" className="text-title">
          Requests
        </h3>
        <ReviewsInbox onOpenCard={openBoardCard} onOpenSite={openSite} names={names} />
      </section>
      {sites?.enabled && (
        <section aria-labelledby="review-links" className="flex flex-col gap-3">
          <h3 id="review-links" data-help="reviews#live-sites" className="text-title">
            Review links
          </h3>
          <LiveSitesList
            onOpenSite={openSite}
            groupSites={(members) => groupByWebsite(members, websites ?? [])}
          />
        </section>
      )}
    </ListWithDetail>
  );
}

/** The tab's name with the number of open requests. */
export function ReviewsTabLabel() {
  // The same input as the inbox uses for active requests, so both read one cache entry and the
  // count matches the list.
  const requests = rpc.review.inbox.useQuery(undefined, { ...cloudRead, refetchInterval: REVIEWS_POLL_MS });
  return (
    <span className="inline-flex items-center gap-1.5">
      Reviews <NavCountBadge count={requests.data?.length} />
    </span>
  );
}

/*
 * Reads one live site's requests by `siteId`, groups them into threads and lists them below a
 * header. The header takes its name, host and project from the `site` prop, and its counts from
 * the same query as the list, so either part can appear before the other. Each thread is handed on
 * whole to its own component, and ReadState gets the texts for waiting and failure.
 */
import { useMemo } from "react";
import type { ReviewSite } from "../../../common/reviews/site.js";
import { Button } from "../../kit/button.js";
import { Icon } from "../../kit/icon.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { ReadState } from "../../shell/read-state.js";
import { SiteRequest } from "./site-request.js";
import { groupRequestsOnSite } from "./site-rules.js";

interface LiveSiteDetailProps {
  siteId: string;
  /** Undefined until the list of sites is loaded. */
  site: ReviewSite | undefined;
  onBack: () => void;
}

/** Shows everything that clients have requested on one live site. */
export function LiveSiteDetail({ siteId, site, onBack }: LiveSiteDetailProps) {
  const query = rpc.reviewSites.requests.useQuery({ id: siteId }, cloudRead);
  // The memo is keyed on `query.data`, so threads are grouped again only when the read delivers
  // different data. Before that, the empty fallback gives no threads.
  const threads = useMemo(() => groupRequestsOnSite(query.data ?? []), [query.data]);
  // Only the root's status decides how a thread counts. With 5 threads of which 2 have an active
  // root, the header says "2 open · 3 resolved". Both counts stay out of the header until data is
  // there, so it doesn't show a false zero.
  const open = threads.filter(({ root }) => root.status === "active").length;
  return (
    <div className="flex max-w-[60rem] flex-col gap-4">
      <header className="flex flex-col items-start gap-1">
        <Button
          type="button"
          variant="ghost"
          size="sm"
          autoFocus
          data-way-back
          onClick={onBack}
          className="-ml-2.5"
        >
          <Icon name="chevron-left" className="size-3" /> Reviews
        </Button>
        <h3 className="text-title wrap-anywhere">{site?.name || "Live site"}</h3>
        <p className="digits text-muted wrap-anywhere">
          {[
            site?.target_host,
            site?.project_slug,
            query.data && `${open} open`,
            query.data && `${threads.length - open} resolved`,
          ]
            .filter(Boolean)
            .join(" · ")}
        </p>
      </header>
      <ReadState
        query={query}
        waiting="Loading requests…"
        failure={(sentence) => `Could not load this site's requests. ${sentence}`}
      >
        {() =>
          threads.length === 0 ? (
            <p className="text-muted">No requests on this site yet.</p>
          ) : (
            <ul className="divide-y divide-hairline border-t border-hairline">
              {threads.map((thread) => (
                <li key={thread.root.id}>
                  <SiteRequest {...thread} />
                </li>
              ))}
            </ul>
          )
        }
      </ReadState>
    </div>
  );
}

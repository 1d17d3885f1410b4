/*
 * Polls the clients' requests of the chosen status, narrows them with the other filters and draws
 * them in groups, a hundred rows at a time. The filter, the selection and the request being
 * replied to live in the shared `inbox` state, while this code holds only the row limit and a copy
 * of the request being replied to. Data runs from the query through `useRequestsWithOpenReply` and
 * `filterRequests` to the memoized `RequestList`, which groups the result. Opening a row leads
 * either to a card on the board or to a live site.
 */
import { memo, useDeferredValue, useEffect, useMemo, useState } from "react";
import type { ReviewComment } from "../../../common/reviews/comment.js";
import { liveSiteIdOf } from "../../../common/reviews/live-site.js";
import { Button } from "../../kit/button.js";
import { EmptyList } from "../../kit/empty-list.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { useKeptState } from "../../shell/kept-state.js";
import { ReadState } from "../../shell/read-state.js";
import {
  displayNameOf,
  filterRequests,
  firstRequests,
  groupRequests,
  type InboxFilter,
  type RequestNames,
} from "./inbox-rules.js";
import { followList, inbox } from "./inbox-state.js";
import { RequestFilters } from "./request-filters.js";
import { RequestGroupSection } from "./request-group.js";
import { RequestRow } from "./request-row.js";
import { SelectionBar } from "./selection-bar.js";
import { REVIEWS_POLL_MS } from "./use-review-sites.js";

/**
 * How many rows the list starts with, and how many each press of "Show more" adds: 100, then 200,
 * then 300.
 */
const ROWS_AT_ONCE = 100;

/**
 * One shared array, because a new `[]` on each render would make the memoized filtering run again
 * while nothing is loaded.
 */
const NO_REQUESTS: readonly ReviewComment[] = [];

export interface ReviewsInboxProps {
  onOpenCard: (slug: string, cardId: string) => void;
  onOpenSite: (siteId: string) => void;
  /**
   * Should stay the same object between renders, since filtering and grouping are redone whenever
   * it changes.
   */
  names: RequestNames;
}

/** Lists what clients have requested on the live sites and designs of all projects. */
export function ReviewsInbox({ onOpenCard, onOpenSite, names }: ReviewsInboxProps) {
  const filter = useKeptState(inbox, (state) => state.filter);
  const query = useRequests(filter.status);
  const all = useRequestsWithOpenReply(query.data ?? NO_REQUESTS, filter.status);
  // Hands each newly loaded list to the shared state. Skipped while there is no data, so that a
  // list that is still loading isn't taken for an empty one.
  useEffect(() => {
    if (query.data) followList(query.data);
  }, [query.data]);
  // Deferred, so that typing isn't slowed down by drawing hundreds of rows.
  const drawnFilter = useDeferredValue(filter);
  // Also returns the clients and pages that the filter menus offer. These follow the deferred
  // filter, while the controls themselves get the current one.
  const filtered = useMemo(() => filterRequests(all, drawnFilter, names), [all, drawnFilter, names]);
  const isShown = useIsShown();
  // May contain requests that the filter hides. The selection bar gets only those that pass the
  // filter, so its actions don't touch hidden ones.
  const selected = useKeptState(inbox, (state) => state.selected);
  return (
    <div className="flex flex-col gap-4">
      <p className="max-w-[80ch] text-muted">
        Requests from live sites and published designs across every project, grouped by the page they were
        left on. Open one to reply, revise, or resolve, or select several and merge them into one task.
      </p>
      <RequestFilters filter={filter} clients={filtered.clients} pages={filtered.pages} />
      <SelectionBar requests={filtered.requests.filter(({ id }) => selected.has(id))} isShown={isShown} />
      <ReadState
        query={query}
        waiting="Loading requests…"
        failure={(sentence) => `Could not load requests. ${sentence}`}
      >
        {() =>
          filtered.requests.length === 0 ? (
            <EmptyList>
              {all.length === 0 && filter.status === "active"
                ? "No open requests right now."
                : "No requests match these filters."}
            </EmptyList>
          ) : (
            <RequestList
              requests={filtered.requests}
              filter={drawnFilter}
              names={names}
              isShown={isShown}
              onOpenCard={onOpenCard}
              onOpenSite={onOpenSite}
            />
          )
        }
      </ReadState>
    </div>
  );
}

function useRequests(status: InboxFilter["status"]) {
  // For "active" the input is left out, exactly as in `ReviewsTabLabel`, so that the list and the
  // tab's count share one cached query.
  const input = status === "active" ? undefined : { status };
  return rpc.review.inbox.useQuery(input, { ...cloudRead, refetchInterval: REVIEWS_POLL_MS });
}

/** Returns the requests. Keeps the one that the user is replying to, even if a colleague closes it in the meantime. */
function useRequestsWithOpenReply(
  requests: readonly ReviewComment[],
  status: InboxFilter["status"],
): readonly ReviewComment[] {
  const replyTo = useKeptState(inbox, (state) => state.replyTo);
  // The last known copy of the request being replied to, its position, and the status filter under
  // which it was seen.
  const [seen, see] = useState<{ request: ReviewComment; at: number; status: string } | null>(null);
  const at = requests.findIndex(({ id }) => id === replyTo);
  const request = requests[at];
  // Sets state while rendering, which React allows if it settles: on the next pass the request and
  // its position match `seen`, so the condition is false. If nothing is found, `at` is -1 and
  // `request` is undefined, so the earlier copy stays.
  if (request && (request !== seen?.request || at !== seen.at)) see({ request, at, status });
  // The status has to match, because after a switch of the status filter a request is missing for
  // that reason and not because it was closed.
  const isGone = !request && seen?.request.id === replyTo && seen.status === status;
  // Puts the copy back where it was: if "c" was at index 2 and the list is now a, b, d, the result
  // is a, b, c, d, with "c" marked as resolved. `toSpliced` returns a new array, so the cached
  // query data isn't changed.
  return useMemo(
    () =>
      isGone && seen ? requests.toSpliced(seen.at, 0, { ...seen.request, status: "resolved" }) : requests,
    [isGone, seen, requests],
  );
}

interface RequestListProps extends ReviewsInboxProps {
  requests: readonly ReviewComment[];
  /**
   * The deferred filter that produced `requests`, not the one being typed.
   */
  filter: InboxFilter;
  isShown: () => boolean;
}

/**
 * Memoized, so that a keystroke that changes only the current filter doesn't draw the rows again.
 * This works only while all props keep their identity.
 */
const RequestList = memo(function RequestList(props: RequestListProps) {
  const { requests, filter, names, isShown, onOpenCard, onOpenSite } = props;
  // Survives a change of the filter, but starts again at 100 after the list was empty, because the
  // empty text replaces this component.
  const [count, setCount] = useState(ROWS_AT_ONCE);
  const groups = useMemo(() => groupRequests(requests, filter, names), [requests, filter, names]);
  const projects = rpc.project.list.useQuery();
  // Undefined until the projects are loaded, which `canOpen` treats differently from an empty set.
  const joined = useMemo(
    () => projects.data && new Set(projects.data.map(({ slug }) => slug)),
    [projects.data],
  );
  // A null site ID means that the request was made on a design, which opens as a card in its
  // project.
  const open = useMemo(
    () => (request: ReviewComment) => {
      const siteId = liveSiteIdOf(request.design_card_id);
      if (siteId === null) onOpenCard(request.project_slug, request.design_card_id);
      else onOpenSite(siteId);
    },
    [onOpenCard, onOpenSite],
  );
  // A request on a live site can be opened regardless of the project. One on a design needs its
  // project in the user's list, but counts as openable while that list is unknown.
  const canOpen = ({ design_card_id, project_slug }: ReviewComment) =>
    liveSiteIdOf(design_card_id) !== null || !joined || joined.has(project_slug);
  // With 250 requests and a limit of 100, 150 are left. Zero or less hides the button.
  const left = requests.length - count;
  return (
    <div className="flex flex-col gap-5">
      {firstRequests(groups, count).map((group) => (
        <RequestGroupSection key={group.key} group={group}>
          <ul className="divide-y divide-hairline">
            {group.requests.slice(0, group.drawn).map((request, index) => (
              // A request without an id can only be identified by its position.
              <li key={request.id || index}>
                <RequestRow
                  request={request}
                  displayName={displayNameOf(request, names)}
                  onOpen={canOpen(request) ? open : null}
                  isShown={isShown}
                />
              </li>
            ))}
          </ul>
        </RequestGroupSection>
      ))}
      {left > 0 && (
        <Button type="button" className="self-center" onClick={() => setCount(count + ROWS_AT_ONCE)}>
          {`Show more (${left})`}
        </Button>
      )}
    </div>
  );
});

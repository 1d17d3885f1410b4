/*
 * Turns the polled items into what the list shows, in steps that each feed the next: scope,
 * search, status, filter, groups. The numbers on the filter buttons are taken after the search but
 * before the filter, so they tell what each button would show. Every step is memoized on its
 * inputs, so a new filter doesn't repeat the search.
 */
import { useMemo } from "react";
import { linkedCard } from "../../../common/cowork/linked-card.js";
import { matchesQuery } from "../../../common/cowork/search.js";
import { statusOfItem, useCardStatuses } from "../../shell/cowork/cowork-cards.js";
import {
  COWORK_POLL_MS,
  type CoworkItem,
  useCoworkItems,
  useCoworkProjects,
} from "../../shell/cowork/cowork-items.js";
import type { CoworkStatus } from "../../shell/cowork/cowork-status.js";
import { useRequestStatuses } from "../requests/request-statuses.js";
import { activeProjects, groupRecentWork, itemsInScope, type ProjectScope } from "./group-items.js";
import { countByWorkFilter, matchesWorkFilter, type WorkFilter } from "./work-filters.js";

interface Wanted {
  scope: ProjectScope;
  search: string;
  filter: WorkFilter;
}

/**
 * One shared array, because a new `[]` on each render would make the memos below run again as long
 * as there is no data.
 */
const NO_ITEMS: readonly CoworkItem[] = [];
const NO_PROJECTS: NonNullable<ReturnType<typeof useCoworkProjects>["data"]> = [];

/** Returns what the list of recent work shows, and keeps it up to date. */
export function useRecentWork({ scope, search, filter }: Wanted) {
  const query = useCoworkItems({ pollMs: COWORK_POLL_MS });
  const items = query.data ?? NO_ITEMS;
  const { data: projects = NO_PROJECTS, status: projectsStatus } = useCoworkProjects();
  const cards = useCardStatuses(items, COWORK_POLL_MS);
  const requests = useRequestStatuses(items);

  const active = useMemo(() => activeProjects(projects), [projects]);
  // Gets all projects, not just the active ones, to recognise items whose project is archived. Its
  // length is `scopeCount`: with 12 items in scope and 3 visible, the list says "3 of 12".
  const inScope = useMemo(() => itemsInScope(items, projects, scope), [items, projects, scope]);
  const found = useMemo(() => inScope.filter((item) => matchesQuery(item, search)), [inScope, search]);
  // Keyed by the item object and not by its id, so `statusOf` must be asked with the items that
  // came out of these groups.
  const statuses = useMemo(
    () => new Map<CoworkItem, CoworkStatus>(found.map((item) => [item, statusOfItem(item, cards)])),
    [found, cards],
  );
  const shown = useMemo(() => {
    const visible = found.filter((item) => matchesWorkFilter(statuses.get(item) ?? "done", filter));
    return { count: visible.length, groups: groupRecentWork(visible, projects, scope) };
  }, [found, statuses, projects, scope, filter]);

  const { data, status, error, errorUpdateCount, refetch } = query;
  const read = { data, status, error, errorUpdateCount, refetch };
  return {
    // Wait for the projects. Otherwise all items would first be in one group, and then jump to their own.
    query: projectsStatus === "pending" ? { ...read, data: undefined, status: projectsStatus } : read,
    projects: active,
    selected: active.find(({ id }) => id === scope),
    scopeCount: inScope.length,
    counts: useMemo(() => countByWorkFilter([...statuses.values()]), [statuses]),
    ...shown,
    statusOf: (item: CoworkItem): CoworkStatus => statuses.get(item) ?? "done",
    // An empty question is passed on as it is, since the row tells it apart from undefined and
    // then shows "Asks you something".
    questionOf: (item: CoworkItem): string | undefined =>
      cards[linkedCard(item.links)?.cardId ?? ""]?.question,
    // Only "dev" items have one. It is undefined as long as `requests` is.
    requestOf: (item: CoworkItem): string | undefined =>
      item.type === "dev" ? requests?.[linkedCard(item.links)?.cardId ?? ""] : undefined,
  };
}

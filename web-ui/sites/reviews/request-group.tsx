/*
 * Renders a heading for a group of requests, with a tick box that selects the whole group and a
 * button that folds it. Selection and folding are both read from the shared `inbox` state, so they
 * stay in step with the rows. The rows themselves come in as `children`.
 */
import type { ReactNode } from "react";
import { Icon } from "../../kit/icon.js";
import { TickBox } from "../../kit/tick-box.js";
import { useKeptState } from "../../shell/kept-state.js";
import type { RequestGroup } from "./inbox-rules.js";
import { inbox, select, toggleGroup } from "./inbox-state.js";

interface RequestGroupSectionProps {
  group: RequestGroup;
  children: ReactNode;
}

/** Shows the requests that one client made on one page. */
export function RequestGroupSection({ group, children }: RequestGroupSectionProps) {
  const { key, title, pageLabel, pageUrl, requests } = group;
  // Leaves out requests with an empty id, since they can't be selected: ids "a", "" and "b" give
  // "a" and "b". The number in the heading still counts all three.
  const ids = requests.flatMap(({ id }) => id || []);
  const isCollapsed = useKeptState(inbox, ({ collapsed }) => collapsed.has(key));
  // Selects a number rather than the filtered array, which would be a new object on each call and
  // never equal to the last one.
  const selectedCount = useKeptState(inbox, ({ selected }) => ids.filter((id) => selected.has(id)).length);
  // The length check keeps a group without usable ids from appearing ticked, as 0 of 0 would
  // match. With 2 of 3 selected the box is mixed and a click selects all three; with 3 of 3 it
  // clears them.
  const areAll = ids.length > 0 && selectedCount === ids.length;
  return (
    <section aria-label={title}>
      <h4 className="flex min-h-9 items-center gap-3 border-b border-hairline">
        <TickBox
          aria-label={`Select all on ${pageLabel}`}
          title={`Select all on ${pageLabel}`}
          checked={areAll}
          isMixed={selectedCount > 0 && !areAll}
          disabled={ids.length === 0}
          onChange={() => select(ids, !areAll)}
        />
        <button
          type="button"
          aria-expanded={!isCollapsed}
          title={pageUrl}
          onClick={() => toggleGroup(key)}
          className="focus-inset flex min-h-8 min-w-0 flex-1 items-center gap-2 rounded-control text-left font-medium transition-colors hover:text-accent"
        >
          <Icon name={isCollapsed ? "chevron-right" : "chevron-down"} className="size-3 text-muted" />
          <span className="min-w-0 truncate">{title}</span>
          <span className="digits shrink-0 text-label font-normal text-muted">
            {requests.length}
            {selectedCount > 0 && ` · ${selectedCount} selected`}
          </span>
        </button>
      </h4>
      {!isCollapsed && children}
    </section>
  );
}

/*
 * Draws the filter row and the pager of a log list. The filter row passes each input to its caller
 * as a partial filter and keeps only the raw search text and the chosen number of days. Search
 * text first goes through `useSettled`, while project and date choices are passed on at once. The
 * pager doesn't hold the page number: it reports moves through callbacks, scrolls its list back
 * into view after a page change, and leaves a page that has become empty.
 */
import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { Button } from "../../../kit/button.js";
import { emptyListText } from "../../../kit/read-failure.js";
import { cloudRead, rpc } from "../../../kit/rpc.js";
import { SearchInput } from "../../../kit/search-input.js";
import { optionsOf, Select } from "../../../kit/select.js";
import { useSettled } from "../../../shell/use-settled.js";
import { AllOptionSelect, NO_MATCHES } from "../all-option-select.js";
import { scopeOptions } from "../scopes.js";

interface CommonFilter {
  q?: string;
  project?: string;
  since?: number;
}

interface BrainLogFiltersProps {
  filter: CommonFilter;
  onChange: (part: CommonFilter) => void;
  searchLabel: string;
  children?: ReactNode;
}

const DAY_MS = 86_400_000;
export const DATE_CHOICES = [
  { value: "0", label: "Any time" },
  { value: "7", label: "Last 7 days" },
  { value: "30", label: "Last 30 days" },
  { value: "90", label: "Last 90 days" },
];

/** Returns when the chosen period starts. Undefined for any time. */
export const sinceOf = (days: string) => (days === "0" ? undefined : Date.now() - Number(days) * DAY_MS);

export function BrainLogFilters({ filter, onChange, searchLabel, children }: BrainLogFiltersProps) {
  const [search, setSearch] = useState(filter.q ?? "");
  // The day count is kept here because `filter.since` is a timestamp, which doesn't say which
  // choice it came from.
  const [days, setDays] = useState("0");
  const projects = rpc.brain.projects.useQuery(undefined, cloudRead);
  // Blank text becomes undefined, so clearing the box drops the search instead of asking for an
  // empty string.
  const wanted = useSettled(search).trim() || undefined;
  // An effect event sees the latest `filter` and `onChange` without being run again by them. The
  // comparison stops needless calls: on mount with no search, both sides are undefined and nothing
  // is reported.
  const ask = useEffectEvent((q: string | undefined) => {
    if (q !== filter.q) onChange({ q });
  });
  useEffect(() => ask(wanted), [wanted]);
  return (
    <div className="flex flex-wrap items-center gap-2.5">
      <div className="w-56">
        <SearchInput aria-label={searchLabel} placeholder="Search" value={search} onChange={setSearch} />
      </div>
      <AllOptionSelect
        label="Client or project"
        all="All clients and projects"
        options={scopeOptions(projects.data)}
        emptyLabel={emptyListText(projects, NO_MATCHES)}
        value={filter.project}
        onChange={(project) => onChange({ project })}
      />
      {children}
      <div className="w-36">
        <Select
          aria-label="Date"
          value={days}
          onChange={({ target }) => {
            setDays(target.value);
            // The start is computed once, when the user chooses. Computing it during render would
            // give a new timestamp, and so a new filter, each time. For "7" it is 604,800,000 ms
            // before now.
            onChange({ since: sinceOf(target.value) });
          }}
        >
          {optionsOf(DATE_CHOICES)}
        </Select>
      </div>
    </div>
  );
}

/**
 * Used here only to number the entries, so it must equal the page size that the list is really
 * read with.
 */
const PAGE_SIZE = 50;

interface BrainLogPagerProps {
  page: number;
  /** The number of entries on this page. Null until it is known. */
  shown: number | null;
  total?: number;
  /**
   * The cursor of the following page. Null disables Next, and on page 0 it hides the whole pager.
   */
  next: string | null;
  onNext: (cursor: string) => void;
  onBack: () => void;
}

export function BrainLogPager({ page, shown, total, next, onNext, onBack }: BrainLogPagerProps) {
  const pager = useRef<HTMLDivElement>(null);
  // Remembers the page of the previous effect run, so that the first render doesn't scroll.
  const lastPage = useRef(page);
  // The scroll target is the parent element, so the pager must be a direct child of the container
  // whose top should come into view.
  useLayoutEffect(() => {
    if (lastPage.current !== page) pager.current?.parentElement?.scrollIntoView({ block: "start" });
    lastPage.current = page;
  }, [page]);
  const leaveEmpty = useEffectEvent(onBack);
  // Go back to the previous page if all entries on this one were removed.
  const isEmptied = page > 0 && shown === 0;
  // Runs when the flag changes, not on each render, so one emptied page leads to one step back. A
  // null `shown` isn't 0, so a page that is still loading doesn't count as empty.
  useEffect(() => {
    if (isEmptied) leaveEmpty();
  }, [isEmptied]);
  // This return must stay below the hooks, because React needs them to run in the same order on
  // each render.
  if (page === 0 && !next) return null;
  // Pages count from 0: page 2 with 20 entries starts at 101 and shows "Showing 101-120".
  const first = page * PAGE_SIZE + 1;
  const of = total === undefined ? "" : ` of ${total.toLocaleString()}`;
  return (
    <div ref={pager} className="digits flex items-center gap-2 text-label text-muted">
      <span className="mr-auto">{shown ? `Showing ${first}-${first + shown - 1}${of}` : ""}</span>
      <Button type="button" variant="ghost" size="sm" disabled={page === 0} onClick={onBack}>
        Previous
      </Button>
      <Button type="button" variant="ghost" size="sm" disabled={!next} onClick={() => next && onNext(next)}>
        Next
      </Button>
    </div>
  );
}

/*
 * Draws the list of work with its project header, search box, filter buttons and either the
 * archive or the grouped rows. The typed search passes through a deferred copy into
 * `useRecentWork`, which returns the counts, the groups and the lookups that each row is drawn
 * with. The parent owns the scope, while search, archive, filter and open dialog are state here.
 * Only the filter is also written to storage. The header and `ProjectDialogs` share the dialog
 * state: the header sets it, and the dialogs are drawn from it.
 */
import { useDeferredValue, useState } from "react";
import { archiveSearchSnippets } from "../../../common/cowork/search.js";
import { Button } from "../../kit/button.js";
import { Icon } from "../../kit/icon.js";
import { SearchInput } from "../../kit/search-input.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import { ReadState } from "../../shell/read-state.js";
import { readStored, writeStored } from "../../shell/stored.js";
import { ArchivedWorkList } from "./archived-work-list.js";
import type { ProjectScope } from "./group-items.js";
import { type ProjectDialog, ProjectDialogs } from "./project-dialogs.js";
import { RecentWorkRow } from "./recent-work-row.js";
import { ScopeHeader } from "./scope-header.js";
import { useRecentWork } from "./use-recent-work.js";
import { type WorkFilter, workFilterFrom, workFilters } from "./work-filters.js";
import { WorkGroups } from "./work-groups.js";

/**
 * Holds the bare filter key, such as "active". It is read back through `workFilterFrom`, so a
 * value that is no longer a filter turns into the default instead of breaking the list.
 */
const FILTER_KEY = "voxbury:coworkWorkFilter";

interface RecentWorkListProps {
  scope: ProjectScope;
  onScope: (scope: ProjectScope) => void;
  /** The item that is shown next to the list. */
  openItemId: string | null;
  /** Must not change between renders, otherwise all rows render again. */
  onOpen: (item: CoworkItem) => void;
}

/** Lists everything that users have asked of Cowork, with its status. */
export function RecentWorkList({ scope, onScope, openItemId, onOpen }: RecentWorkListProps) {
  // Shared by both views, so the words stay in the box when the user switches to the archive and
  // back. `ArchivedWorkList` gets this immediate value, the rows of current work get the deferred
  // one.
  const [search, setSearch] = useState("");
  // Lies over the filter instead of being one of its values. The chosen filter is kept while the
  // archive is shown, and its button merely stops looking pressed. Since this isn't stored, a
  // reload starts with current work.
  const [isArchive, setArchive] = useState(false);
  // Passed as a function so that storage is read on the first render only, not on each keystroke
  // in the search box.
  const [filter, setFilter] = useState(() => workFilterFrom(readStored(FILTER_KEY)));
  const [dialog, setDialog] = useState<ProjectDialog | null>(null);
  /** Lets the user type on while a long list is being filtered. */
  const searched = useDeferredValue(search);
  // Takes the deferred search, so counts and rows may briefly belong to an earlier text than the
  // box shows. The messages and snippets below use `searched` too, to agree with these rows.
  const work = useRecentWork({ scope, search: searched, filter });
  const { query, projects, selected, groups, counts } = work;

  // Has to leave the archive as well, because the filter buttons stay clickable there. Without
  // that, a click would change the stored filter but keep showing archived work, even for the
  // filter that was chosen before.
  const choose = (next: WorkFilter) => {
    setArchive(false);
    setFilter(next);
    writeStored(FILTER_KEY, next);
  };
  // Looks at the loaded items before scope, search and filter, so a search without matches keeps
  // its search box. While the data is undefined this is false. An existing project also prevents
  // the short view, which has no header to reach projects from, and `isArchive` lets its
  // "Archived" button lead to the full layout.
  const isEmpty = query.data?.length === 0 && projects.length === 0 && !isArchive;
  return (
    <ReadState query={query} waiting="Loading…">
      {() =>
        isEmpty ? (
          <div className="flex flex-col items-start gap-2 text-muted">
            No work yet.
            <Button
              type="button"
              variant="ghost"
              size="sm"
              className="-ml-2.5"
              onClick={() => setArchive(true)}
            >
              Archived
            </Button>
          </div>
        ) : (
          <div className="flex flex-col gap-2">
            <ScopeHeader
              scope={scope}
              selected={selected}
              projects={projects}
              isArchive={isArchive}
              onScope={onScope}
              onDialog={setDialog}
            />
            <SearchInput
              value={search}
              onChange={setSearch}
              placeholder={isArchive ? "Search archived titles and content…" : "Search titles and content…"}
              aria-label={isArchive ? "Search archived titles and content" : "Search titles and content"}
            />
            {search.trim() && !isArchive && (
              <p role="status" className="text-label text-muted">{`${work.count} of ${work.scopeCount}`}</p>
            )}
            {/* biome-ignore lint/a11y/useSemanticElements: browsers draw a frame around a fieldset. */}
            <div role="group" aria-label="Filter work" className="grid grid-cols-2 gap-1">
              {workFilters.map(({ key, label }) => (
                <Button
                  key={key}
                  type="button"
                  size="sm"
                  aria-pressed={filter === key && !isArchive}
                  onClick={() => choose(key)}
                >
                  {label} <span className="digits text-muted">{counts[key]}</span>
                </Button>
              ))}
              <Button type="button" size="sm" aria-pressed={isArchive} onClick={() => setArchive(!isArchive)}>
                Archived
              </Button>
            </div>
            {isArchive ? (
              <ArchivedWorkList search={search} />
            ) : (
              <>
                {work.count === 0 && (
                  <NothingVisible
                    search={searched.trim()}
                    scope={scope}
                    filter={filter}
                    allCount={counts.all}
                    onShowAll={() => choose("all")}
                  />
                )}
                <WorkGroups
                  groups={groups}
                  draw={(item) => (
                    <RecentWorkRow
                      key={item.id}
                      item={item}
                      status={work.statusOf(item)}
                      snippet={searched.trim() ? archiveSearchSnippets(item, searched) : null}
                      question={work.questionOf(item)}
                      request={work.requestOf(item)}
                      projects={projects}
                      isOpen={item.id === openItemId}
                      onOpen={onOpen}
                    />
                  )}
                />
              </>
            )}
            <ProjectDialogs open={dialog} onOpen={setDialog} projects={projects} />
          </div>
        )
      }
    </ReadState>
  );
}

interface NothingVisibleProps {
  /**
   * Already trimmed by the caller, so a search of only spaces counts as no search.
   */
  search: string;
  scope: ProjectScope;
  filter: WorkFilter;
  /**
   * Items left after scope and search, but before the filter.
   */
  allCount: number;
  onShowAll: () => void;
}

/**
 * Is drawn only when no row is visible, and picks the message by the first reason that applies:
 * search, then filter, then scope. If 5 items are in scope, all done, and the filter is
 * "needs-you", `allCount` is 5: the text is "Nothing here under Needs you." and the button says
 * "Show all 5".
 */
function NothingVisible({ search, scope, filter, allCount, onShowAll }: NothingVisibleProps) {
  // The label is only shown for a filter that hides something. Under "all" the visible count
  // equals `allCount`, so an empty list means 0 and the message about the scope appears instead.
  const label = workFilters.find(({ key }) => key === filter)?.label;
  return (
    <div className="flex flex-col items-start gap-1.5 py-2 text-muted">
      <p className="max-w-full wrap-anywhere">
        {search
          ? `Nothing matches "${search}".`
          : allCount > 0
            ? `Nothing here under ${label}.`
            : scope === "all"
              ? "No work yet."
              : "No items in this project."}
      </p>
      {!search && allCount > 0 && (
        <Button type="button" size="sm" onClick={onShowAll}>
          {`Show all ${allCount}`} <Icon name="arrow-right" className="size-3" />
        </Button>
      )}
    </div>
  );
}

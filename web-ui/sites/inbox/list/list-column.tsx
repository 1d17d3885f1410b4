/*
 * Draws the inbox's left-hand column: the search field, the label filter, the button that marks
 * threads as read, and the thread list below them. Nearly all state comes in through `inbox`, and
 * user actions go back through its functions, so the column itself holds none. The part below the
 * header shows rows, a message for an empty result or a spinner, depending on the thread count,
 * the query's data and `failure`.
 */
import { Button } from "../../../kit/button.js";
import { classNames } from "../../../kit/class-names.js";
import { Failure } from "../../../kit/failure.js";
import { Icon } from "../../../kit/icon.js";
import { IconButton } from "../../../kit/icon-button.js";
import { Spinner } from "../../../kit/loading.js";
import { SearchInput } from "../../../kit/search-input.js";
import type { Inbox } from "../use-inbox.js";
import { LabelFilter } from "./label-filter.js";
import { LoadMore } from "./load-more.js";
import { refreshThreads } from "./thread-list.js";
import { ThreadRows } from "./thread-rows.js";

const SEARCH = "Search mail (from:ann)";

interface ListColumnProps {
  inbox: Inbox;
  /** The reason why the threads couldn't be read. The list may still show earlier ones. */
  failure: string | null;
  /**
   * While this is true, the button shows a spinner and is disabled, so a second click can't start
   * the action again.
   */
  isMarking: boolean;
  onMarkAll: () => void;
}

export function ListColumn({ inbox, failure, isMarking, onMarkAll }: ListColumnProps) {
  const { view, search, applied, list, shown } = inbox;
  // While `isPlaceholderData` is true, the rows and the cursor still belong to the previous
  // search. That is why marking all is disabled and "Load more" is hidden until the new results
  // are there.
  const { isFetching, isPlaceholderData } = list;
  // Zero can mean an empty result or one that isn't loaded yet. "Nothing here" needs data of the
  // current search. Without it the spinner appears, unless `failure` already explains the empty
  // list.
  const count = shown.length;
  return (
    <section
      aria-label="Threads"
      data-help="inbox#list"
      className="flex min-h-0 min-w-0 flex-col border-hairline @max-3xl:max-h-[70vh] @max-3xl:shrink-0 @max-3xl:border-b @3xl:w-2/5 @3xl:max-w-104 @3xl:shrink-0 @3xl:border-r"
    >
      <div className="flex shrink-0 flex-col gap-2 border-b border-hairline p-2">
        <div className="flex items-center gap-1">
          <div className="min-w-0 flex-1">
            <SearchInput
              type="search"
              value={search}
              placeholder={SEARCH}
              aria-label="Search mail"
              onChange={inbox.type}
              onKeyDown={(event) => event.key === "Enter" && inbox.searchNow()}
              className="[&::-webkit-search-cancel-button]:hidden"
            />
          </div>
          <IconButton
            label="Refresh"
            aria-disabled={isFetching}
            onClick={() => !isFetching && void refreshThreads()}
          >
            {isFetching ? <Spinner /> : <Icon name="refresh" />}
          </IconButton>
        </div>
        <div className="flex flex-wrap gap-2 empty:hidden">
          <LabelFilter ids={inbox.labelIds} value={inbox.label} onChange={inbox.filterByLabel} />
          {view === "unread" && count > 0 && (
            <Button
              type="button"
              className="grow"
              disabled={isMarking || isPlaceholderData}
              onClick={onMarkAll}
            >
              {isMarking ? <Spinner /> : <Icon name="check" />}
              {applied.trim() ? `Mark these read (${count})` : `Mark all read (${count})`}
            </Button>
          )}
        </div>
      </div>
      <Failure className="shrink-0 border-b border-hairline p-3">
        {failure && `Couldn't read your inbox. ${failure}`}
      </Failure>
      {/* While a new search is loading, the previous results are dimmed. */}
      <div className={classNames("min-h-0 flex-1 overflow-y-auto", isPlaceholderData && "opacity-60")}>
        {count > 0 && <ThreadRows inbox={inbox} />}
        {count === 0 &&
          (list.data && !isPlaceholderData ? (
            <Nothing inbox={inbox} />
          ) : (
            !failure && (
              <p className="flex justify-center p-6 text-muted">
                <Spinner />
              </p>
            )
          ))}
        {list.data?.cursor && !isPlaceholderData && <LoadMore query={inbox.query} />}
      </div>
    </section>
  );
}

function Nothing({ inbox }: { inbox: Inbox }) {
  // Only the unread view with a search text gets the link. There the search was narrowed to unread
  // mail, so the same text may still find read mail in the view "all".
  if (inbox.view !== "unread" || !inbox.applied.trim())
    return <p className="p-4 text-muted">Nothing here.</p>;
  return (
    <p className="p-4 text-muted">
      No unread mail matches that.{" "}
      <button type="button" onClick={() => inbox.showView("all")} className="sentence-link">
        Search all mail
      </button>
      .
    </p>
  );
}

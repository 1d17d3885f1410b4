/*
 * Shows the memories of one project, either the plain list or the hits of a search, with filters,
 * pins, the backlog notice and the review queue. The typed text picks the source, the filters then
 * narrow it on the client, and the rest is split into pinned and other cards. Pin changes go to
 * the server and come back by reloading the list. The view also holds which single card is open.
 */
import { keepPreviousData, skipToken } from "@tanstack/react-query";
import { type ReactNode, useCallback, useState } from "react";
import type { MemoryEntry } from "../../../common/records/memory.js";
import { Button } from "../../kit/button.js";
import { EmptyList } from "../../kit/empty-list.js";
import { Pills } from "../../kit/pills.js";
import { cloudRead, longCall, rpc, server } from "../../kit/rpc.js";
import { ScreenColumn } from "../../kit/screen-column.js";
import { HeaderSearch, ScreenHeader } from "../../kit/screen-header.js";
import { SearchInput } from "../../kit/search-input.js";
import { showToast } from "../../kit/toast-store.js";
import { CloudOff } from "../../shell/cloud-off.js";
import { pageCache } from "../../shell/page-cache.js";
import { ReadState } from "../../shell/read-state.js";
import { useSettled } from "../../shell/use-settled.js";
import { BacklogNotice, useMemoryBacklog } from "./backlog-notice.js";
import { MemoryCard } from "./memory-card.js";
import { MemoryReviewQueue } from "./memory-review-queue.js";
import { ALL, facetsOf, MEMORY_LIST_LIMIT, memoryEmptyText } from "./memory-texts.js";

export interface MemoryViewProps {
  slug: string;
  onBack: () => void;
}

const NO_ENTRIES: readonly MemoryEntry[] = [];

/** What the team's agents have learnt about a project. */
export function MemoryView({ slug, onBack }: MemoryViewProps) {
  const [search, setSearch] = useState("");
  // Follows `search` with a delay, so a request isn't sent for each keystroke. `isSearching` uses
  // the raw text, so the screen switches to search mode at once.
  const query = useSettled(search).trim();
  const isSearching = search.trim() !== "";
  const list = rpc.memory.list.useQuery({ slug, limit: MEMORY_LIST_LIMIT }, cloudRead);
  // `skipToken` keeps the query idle until there is settled text. The previous hits stay as
  // placeholder data while the next term loads, so the results don't vanish between two terms.
  const hits = rpc.memory.search.useQuery(isSearching && query ? { slug, query } : skipToken, {
    ...cloudRead,
    placeholderData: keepPreviousData,
  });
  // `BacklogNotice` runs the same query with the same key, so both share one cache entry. Here
  // only the pending count is needed, for the empty text.
  const backlog = useMemoryBacklog(slug);
  const [filter, setFilter] = useState({ scope: ALL, type: ALL });
  const [openId, setOpenId] = useState<string | null>(null);
  // Opening a card closes the one before it, and a second click closes the card itself. The
  // updater form needs no dependencies, so the function stays the same and the memoized cards
  // aren't redrawn.
  const toggle = useCallback((id: string) => setOpenId((open) => (open === id ? null : id)), []);
  const pin = useCallback((entry: MemoryEntry) => void changePin(slug, entry), [slug]);

  // Falls back to no entries while the first answer is on its way, so the lines below need no null
  // checks.
  const source = (isSearching ? hits.data?.hits : list.data?.memories) ?? NO_ENTRIES;
  // Taken from all entries and not from the filtered ones. Otherwise choosing one scope would
  // remove the other scopes from the choices.
  const scopes = facetsOf(source, "scope");
  const types = facetsOf(source, "type");
  // Also keeps the filter row visible when the entries now offer just one scope and type, so that
  // the user can still clear the filter.
  const isFiltered = filter.scope !== ALL || filter.type !== ALL;
  const isWanted = (key: "scope" | "type", value: string) => filter[key] === ALL || filter[key] === value;
  // Both filters must match. With scope "org" and type `ALL`, org entries of every type stay.
  const kept = source.filter(({ scope, type }) => isWanted("scope", scope) && isWanted("type", type));
  // A search has no pinned group, so its hits keep the order in which the server returned them.
  const pinned = isSearching ? NO_ENTRIES : kept.filter((entry) => entry.pinned === 1);
  const others = isSearching ? kept : kept.filter((entry) => entry.pinned !== 1);

  const active = isSearching ? hits : list;
  // A search also counts as loading while old hits stand in for new ones, or while the typed text
  // hasn't settled. With "auth" typed and "au" settled, this is true, which keeps "No matches."
  // from showing too early.
  const isLoading = active.isPending || (isSearching && (hits.isPlaceholderData || query !== search.trim()));
  const syncState = active.data?.syncState ?? "ok";
  // Search results get no pin button: `changePin` reloads only the list, so a hit would keep
  // showing its old star.
  const cardOf = (entry: MemoryEntry) => (
    <MemoryCard
      key={entry.id}
      slug={slug}
      entry={entry}
      onPin={isSearching ? null : pin}
      isOpen={openId === entry.id}
      onToggle={toggle}
    />
  );
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <ScreenHeader
        title="Project memory"
        onBack={onBack}
        action={
          <HeaderSearch>
            <SearchInput
              aria-label="Search memories"
              placeholder="Search memories…"
              value={search}
              onChange={setSearch}
            />
          </HeaderSearch>
        }
      />
      <ScreenColumn width="reading">
        {(scopes.length > 1 || types.length > 1 || isFiltered) && (
          <div className="flex flex-wrap items-center gap-x-6 gap-y-2">
            <FilterChips
              label="Scope"
              values={scopes}
              value={filter.scope}
              onChange={(scope) => setFilter({ ...filter, scope })}
            />
            <FilterChips
              label="Type"
              values={types}
              value={filter.type}
              onChange={(type) => setFilter({ ...filter, type })}
            />
            {isFiltered && (
              <Button
                type="button"
                variant="ghost"
                size="sm"
                onClick={() => setFilter({ scope: ALL, type: ALL })}
              >
                Clear filters
              </Button>
            )}
            <span className="digits ml-auto text-label text-muted">
              {kept.length === source.length
                ? `${kept.length} shown`
                : `${kept.length} of ${source.length} shown`}
              {!isSearching &&
                source.length >= MEMORY_LIST_LIMIT &&
                " (first 200 — search to reach the rest)"}
            </span>
          </div>
        )}
        {isLoading && <p className="text-muted">Loading…</p>}
        <BacklogNotice slug={slug} />
        {/* Hidden during a search or with a filter, because a dozen entries would push the results out of sight. Also
            hidden if the cloud fails, because one message about that is enough. */}
        <div className={isSearching || isFiltered || active.isLoadingError ? "hidden" : "contents"}>
          <MemoryReviewQueue />
        </div>
        {pinned.length > 0 && <Entries title="Pinned">{pinned.map(cardOf)}</Entries>}
        {others.length > 0 && (
          <Entries title={isSearching ? "Results" : pinned.length > 0 ? "Other entries" : null}>
            {others.map(cardOf)}
          </Entries>
        )}
        {active.error && (
          <ReadState<unknown>
            query={active}
            failure={(reason) => `Couldn't load memory. ${reason}`}
            onRetry={() => void pageCache.memory.pending.invalidate()}
          >
            {() => null}
          </ReadState>
        )}
        {kept.length === 0 && !isLoading && !active.error && (
          <EmptyList>
            <CloudOff>
              {memoryEmptyText(syncState, backlog?.pending ?? 0, isSearching || source.length > 0)}
            </CloudOff>
          </EmptyList>
        )}
      </ScreenColumn>
    </div>
  );
}

/**
 * A null title leaves out the heading, and the section is then called "Memories" for screen
 * readers.
 */
function Entries({ title, children }: { title: string | null; children: ReactNode }) {
  return (
    <section aria-label={title ?? "Memories"} className="flex flex-col gap-2">
      {title && <h3 className="font-semibold">{title}</h3>}
      <ul className="flex flex-col gap-2">{children}</ul>
    </section>
  );
}

interface FilterChipsProps {
  label: string;
  values: readonly string[];
  value: string;
  onChange: (value: string) => void;
}

function FilterChips({ label, values, value, onChange }: FilterChipsProps) {
  // With fewer than two values there is nothing to choose between.
  if (values.length < 2) return null;
  // The values serve as both keys and labels, so ["decision", "fact"] gives three pills: all,
  // decision and fact.
  const options = Object.fromEntries([ALL, ...values].map((name) => [name, name]));
  return <Pills label={label} options={options} value={value} onChange={onChange} />;
}

/**
 * Catches its own errors and shows them as a toast, because the caller doesn't wait for the
 * promise.
 */
async function changePin(slug: string, { id, pinned }: MemoryEntry): Promise<void> {
  try {
    // The entry still has its old state here, so a pinned one is unpinned and any other is pinned.
    const change = pinned === 1 ? server.memory.unpin : server.memory.pin;
    const { ok, syncState } = await change.mutate({ slug, id }, longCall);
    // The sync state is checked before `ok`, since it gives the more exact reason. The list is
    // reloaded only if the change was made, and the card moves between the groups when the new
    // data arrives.
    if (syncState !== "ok") showToast("The brain is not connected, so nothing changed.", "error");
    else if (!ok) showToast("The brain did not make that change.", "error");
    else await pageCache.memory.list.invalidate({ slug });
  } catch (error) {
    showToast(error instanceof Error ? error.message : "The brain did not make that change.", "error");
  }
}

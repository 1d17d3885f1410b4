/*
 * Shows one project of the brain: its client link, memory sync, counts and pending approvals in a
 * side column, and its entries beside them. The panel gets the project and the client brains from
 * its parent and looks up the linked client, which decides whether the parts about a client
 * appear. The entry list keeps its search, filters and offset in a single view object. Each change
 * to that object leads to a new request, and a change of filter also goes back to the first page.
 * The same view is handed to the rows, and a view left with an unsaved edit is taken up again on
 * the next mount.
 */
import { keepPreviousData } from "@tanstack/react-query";
import { useState } from "react";
import { Button } from "../../../kit/button.js";
import { Pills } from "../../../kit/pills.js";
import { cloudRead, rpc } from "../../../kit/rpc.js";
import { SearchInput } from "../../../kit/search-input.js";
import { optionsOf, Select } from "../../../kit/select.js";
import { ReadState } from "../../../shell/read-state.js";
import { useSettled } from "../../../shell/use-settled.js";
import { AllOptionSelect } from "../all-option-select.js";
import { ENTRY_TYPES } from "../labels.js";
import { useUnsavedListEdit } from "../log/entry-editor.js";
import { DATE_CHOICES, sinceOf } from "../log/log-filters.js";
import {
  type BrainProjectRow,
  ClientBrainPicker,
  type ClientBrainRow,
  type ClientLinks,
} from "./client-brain-links.js";
import { ClientFactScan } from "./client-fact-scan.js";
import { ALL_ENTRIES, type EntriesView } from "./entries-view.js";
import { BrainEntryList } from "./entry-list.js";
import { MemorySync } from "./memory-sync.js";
import { PendingApprovals } from "./pending-approvals.js";

/**
 * The request sends only an offset, not this number, so the page arithmetic below holds only while
 * the server also returns 50 entries a page.
 */
const PAGE_SIZE = 50;

interface BrainProjectPanelProps {
  project: BrainProjectRow;
  /**
   * Null hides the client brain picker, and the panel then treats the project as having no client.
   */
  clientBrains: readonly ClientBrainRow[] | null;
  links: ClientLinks;
  onNewBrain: () => void;
  onClose: () => void;
}

export function BrainProjectPanel(props: BrainProjectPanelProps) {
  const { project, clientBrains, links, onNewBrain, onClose } = props;
  // Null if the brains are not there, the project has no link, or no brain has the linked slug. In
  // each case the client's count, the fact scan and the source filter are left out, but the picker
  // depends on `clientBrains` alone.
  const client = clientBrains?.find(({ slug }) => slug === project.clientBrain) ?? null;
  return (
    <div className="@container min-w-0 flex-1">
      <header className="flex items-center justify-between gap-3 pb-4">
        <h4 className="min-w-0 text-title wrap-anywhere">{project.name}</h4>
        <Button type="button" variant="ghost" size="sm" data-way-back onClick={onClose}>
          Close
        </Button>
      </header>
      <div className="flex flex-col gap-6 @2xl:flex-row">
        <div className="flex shrink-0 flex-col gap-5 @2xl:w-52">
          {clientBrains && (
            <section aria-label="Client brain" className="flex flex-col gap-1.5">
              <h5 className="text-label font-medium text-muted">Client brain</h5>
              <ClientBrainPicker
                project={project}
                clientBrains={clientBrains}
                disabled={links.isBusy}
                onPick={(brain) => void links.link(project.slug, brain)}
                onNew={onNewBrain}
              />
              <p className="text-label text-faint">Linking moves no entries.</p>
            </section>
          )}
          <section aria-label="Memory sync" className="flex flex-col gap-1.5">
            <h5 className="text-label font-medium text-muted">Memory sync</h5>
            <MemorySync project={project} label="Save session memories" />
          </section>
          <section aria-label="Counts" className="flex flex-col gap-1.5">
            <h5 className="text-label font-medium text-muted">Counts</h5>
            <dl className="digits grid grid-cols-[1fr_auto] gap-x-3 [&>dd]:text-right">
              <dt>Own entries</dt>
              <dd>{project.active.toLocaleString()}</dd>
              {client && (
                <>
                  <dt>From {client.name}</dt>
                  <dd>{client.active.toLocaleString()}</dd>
                </>
              )}
              <dt>Pinned</dt>
              <dd>{project.pinned.toLocaleString()}</dd>
            </dl>
          </section>
          {client && <ClientFactScan project={project.slug} clientName={client.name} />}
          <PendingApprovals project={project.slug} />
        </div>
        <Entries project={project} client={client} />
      </div>
    </div>
  );
}

/**
 * Lists the project's entries with search, filters and pages. Without a client there is no choice
 * of source.
 */
function Entries({ project, client }: { project: BrainProjectRow; client: ClientBrainRow | null }) {
  // The place the user left with an unsaved edit in this project's list, if there is one.
  // `useState` reads it only on the first render, so it sets where the list starts and does not
  // move it later.
  const placeLeft = useUnsavedListEdit(project.slug);
  const [view, setView] = useState(placeLeft?.view ?? ALL_ENTRIES);
  const { search, isPinnedOnly, type, date, offset } = view;
  // The input shows `search` at once, but the request waits for the settled text. After trimming,
  // a search of spaces counts as no search, so the pages stay.
  const query = useSettled(search).trim();
  // The view may still hold "client" or "both" after the link is gone. The request then asks for
  // the project's own entries, and the stored choice applies again once a client is linked.
  const source = client ? view.source : "project";
  // Optional filters are left out of the input when they are off, since spreading an empty string
  // or `false` adds nothing. A search sends no offset, and the page buttons are hidden for it.
  // `keepPreviousData` leaves the old rows on screen, dimmed, until the reply for the new input
  // arrives.
  const entries = rpc.brain.entries.useQuery(
    {
      project: project.slug,
      source,
      ...(query && { query }),
      ...(isPinnedOnly && { pinned: true }),
      type,
      since: date.since,
      ...(!query && offset > 0 && { offset }),
    },
    { ...cloudRead, placeholderData: keepPreviousData },
  );
  // Zero until the first reply. With a total of 51, `lastOffset` is (2 - 1) * 50 = 50. With 50 it
  // is 0, and the outer `Math.max` keeps an empty list at 0 instead of -50.
  const total = entries.data?.total ?? 0;
  // Go to the last page if the current one no longer exists, because its only entry was removed.
  const lastOffset = Math.max(0, Math.ceil(total / PAGE_SIZE) - 1) * PAGE_SIZE;
  // Moves to another page and keeps the filters, unlike `list` below, which starts over at offset
  // 0.
  const turnTo = (next: number) => setView({ ...view, offset: next });
  // Sets state during rendering, so React renders again before it shows a page that is gone. This
  // ends after one step, because the offset then equals `lastOffset`. For example, removing entry
  // 51 while at offset 50 leads to offset 0. Placeholder data is skipped because its total belongs
  // to the previous request.
  if (entries.data && !entries.isPlaceholderData && !query && offset > lastOffset) turnTo(lastOffset);
  /** Changes the filter and returns to the first page. */
  const list = (part: Partial<EntriesView>) => setView({ ...view, ...part, offset: 0 });
  return (
    <div className="flex min-w-0 flex-1 flex-col gap-3">
      <SearchInput
        aria-label="Search entries"
        placeholder="Search entries"
        value={search}
        onChange={(text) => list({ search: text })}
      />
      <div className="flex flex-wrap items-center gap-2">
        {client && (
          <Pills
            label="Source"
            isLabelHidden
            options={{ project: "This project", client: client.name, both: "Both" }}
            value={source}
            onChange={(next) => list({ source: next })}
          />
        )}
        <Button
          type="button"
          size="sm"
          aria-pressed={isPinnedOnly}
          onClick={() => list({ isPinnedOnly: !isPinnedOnly })}
        >
          Pinned
        </Button>
        <AllOptionSelect
          label="Type"
          all="All types"
          options={ENTRY_TYPES}
          value={type}
          onChange={(next) => list({ type: next })}
        />
        <div className="w-36">
          <Select
            aria-label="Date"
            value={date.days}
            onChange={({ target: { value } }) => list({ date: { days: value, since: sinceOf(value) } })}
          >
            {optionsOf(DATE_CHOICES)}
          </Select>
        </div>
      </div>
      <ReadState query={entries} waiting="Loading.">
        {(data) => (
          <div className={entries.isPlaceholderData ? "opacity-60" : ""}>
            <BrainEntryList
              entries={data.entries}
              client={client}
              listState={{ project: project.slug, view }}
            />
          </div>
        )}
      </ReadState>
      {!query && total > PAGE_SIZE && (
        <div className="digits flex items-center gap-2 text-label text-muted">
          <span className="mr-auto">
            {`Showing ${offset + 1}-${Math.min(offset + PAGE_SIZE, total)} of ${total.toLocaleString()}`}
          </span>
          <Button
            type="button"
            variant="ghost"
            size="sm"
            disabled={offset === 0}
            onClick={() => turnTo(Math.max(0, offset - PAGE_SIZE))}
          >
            Previous
          </Button>
          <Button
            type="button"
            variant="ghost"
            size="sm"
            disabled={offset + PAGE_SIZE >= total}
            onClick={() => turnTo(offset + PAGE_SIZE)}
          >
            Next
          </Button>
        </div>
      )}
    </div>
  );
}

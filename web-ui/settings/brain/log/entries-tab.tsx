/*
 * Shows a filtered, paged list of the brain's entries, where the user can open one or tick several
 * to remove them together. The paging hook holds the filter and feeds the query, while the ticked
 * entries are kept here, apart from the pages. An open entry is shown through ListWithDetail, and
 * the remove button opens the bulk dialog with the selection. Both report the ids that are gone to
 * the same function, which takes them out of the selection.
 */
import { keepPreviousData } from "@tanstack/react-query";
import { useState } from "react";
import {
  type BrainLogEntry,
  type BrainLogEntryFilter,
  brainLogOriginSchema,
} from "../../../../common/records/brain-log.js";
import { Button } from "../../../kit/button.js";
import { ListWithDetail } from "../../../kit/list-with-detail.js";
import { cloudRead, rpc } from "../../../kit/rpc.js";
import { optionsOf, Select } from "../../../kit/select.js";
import { TickBox } from "../../../kit/tick-box.js";
import { dayText } from "../../../shell/dates.js";
import { ReadState } from "../../../shell/read-state.js";
import { AllOptionSelect } from "../all-option-select.js";
import { brainOriginLabels, ENTRY_TYPES } from "../labels.js";
import { scopeName } from "../scopes.js";
import { useCursorPages } from "../use-cursor-pages.js";
import { BulkRemoveDialog, type SelectedEntry } from "./bulk-remove-dialog.js";
import { BrainLogEntryDetail } from "./entry-detail.js";
import { useUnsavedLogEdit } from "./entry-editor.js";
import { BrainLogFilters, BrainLogPager } from "./log-filters.js";
import { NOT_A_MEMBER } from "./removal-texts.js";

/**
 * The limit counts ticks across pages. The message in the bottom bar spells out the number 50, so
 * change both together.
 */
const MAX_SELECTED = 50;
/**
 * Built from the schema, so the choices are the same values that `safeParse` accepts when the user
 * picks one. Any other value becomes undefined, which leaves the origin out of the filter.
 */
const ORIGINS = brainLogOriginSchema.options.map((origin) => ({
  value: origin,
  label: brainOriginLabels[origin],
}));
const STATUSES = [
  { value: "active", label: "In use" },
  { value: "archived", label: "Archived" },
  { value: "superseded", label: "Replaced" },
];
/**
 * The list starts with entries in use. The status select also falls back to "active" for any value
 * other than "archived" and "superseded".
 */
const START: BrainLogEntryFilter = { status: "active" };

/** Lists what is in the brain now, and lets the user remove entries. */
export function BrainLogEntriesTab() {
  const pages = useCursorPages(START);
  // The earlier page stays on the screen, faded, while the next one loads. During that time the
  // pager gets null for `shown` and `next`, because those numbers would belong to the old page.
  const query = rpc.brainLog.entries.useQuery(pages.input, {
    ...cloudRead,
    placeholderData: keepPreviousData,
  });
  const projects = rpc.brain.projects.useQuery(undefined, cloudRead).data;
  // Holds copies of the id, title and scope instead of looking them up in the loaded page. Going
  // to another page therefore keeps the ticks, and the dialog can still name entries that are no
  // longer in the list.
  const [selected, select] = useState<readonly SelectedEntry[]>([]);
  const [status, setStatus] = useState<string | null>(null);
  // An entry with unsaved edits is opened again at once. The value counts only on the first
  // render, so closing the detail is not undone later.
  const [openId, open] = useState(useUnsavedLogEdit());
  const [isRemoving, setRemoving] = useState(false);

  // A new filter clears the selection, so the user can't remove entries that were ticked under an
  // earlier filter and are now out of sight. The status text goes too, because it tells about an
  // earlier removal.
  const change = (part: BrainLogEntryFilter) => {
    pages.change(part);
    select([]);
    setStatus(null);
  };
  // Works on the latest selection, so several calls in a row add up. Ids that are not selected are
  // ignored, which matters when the detail view removes an entry that was never ticked.
  const drop = (ids: readonly string[]) => select((last) => last.filter(({ id }) => !ids.includes(id)));
  const toggle = ({ id, title, scope }: BrainLogEntry, isSelected: boolean) => {
    setStatus(null);
    select((last) =>
      isSelected ? [...last, { id, title, scope }] : last.filter((other) => other.id !== id),
    );
  };
  const { filter } = pages;
  return (
    <>
      <ListWithDetail
        className="flex flex-col gap-4"
        detail={
          openId === null ? null : (
            <BrainLogEntryDetail id={openId} onClose={() => open(null)} onGone={drop} onErase={() => {}} />
          )
        }
      >
        <BrainLogFilters filter={filter} onChange={change} searchLabel="Search the brain">
          <AllOptionSelect
            label="Type"
            all="All types"
            options={ENTRY_TYPES}
            value={filter.type}
            onChange={(type) => change({ type })}
          />
          <AllOptionSelect
            label="Added by"
            all="Added by anyone"
            options={ORIGINS}
            value={filter.addedBy}
            onChange={(origin) => change({ addedBy: brainLogOriginSchema.safeParse(origin).data })}
          />
          <div className="w-32">
            <Select
              aria-label="Status"
              value={filter.status}
              onChange={({ target }) =>
                change({
                  status:
                    target.value === "archived" || target.value === "superseded" ? target.value : "active",
                })
              }
            >
              {optionsOf(STATUSES)}
            </Select>
          </div>
        </BrainLogFilters>
        <ReadState query={query} waiting="Loading.">
          {({ entries }) =>
            entries.length === 0 ? (
              <p className="py-6 text-center text-muted">No entries match.</p>
            ) : (
              <ul className={query.isPlaceholderData ? "opacity-60" : ""}>
                {entries.map((entry) => {
                  const isSelected = selected.some(({ id }) => id === entry.id);
                  // At the limit, only unticked boxes are disabled. A ticked one can still be
                  // cleared to make room, as long as the user may change the entry.
                  return (
                    <li
                      key={entry.id}
                      className="flex gap-3 border-t border-hairline py-2.5 first:border-t-0"
                    >
                      <TickBox
                        aria-label={`Select ${entry.title}`}
                        checked={isSelected}
                        disabled={!entry.canModify || (!isSelected && selected.length >= MAX_SELECTED)}
                        onChange={(event) => toggle(entry, event.target.checked)}
                        className="mt-0.5"
                      />
                      <div className="min-w-0">
                        <button
                          type="button"
                          onClick={() => open(entry.id)}
                          className="text-left font-medium wrap-anywhere hover:underline"
                        >
                          {entry.title}
                        </button>
                        <p className="text-label text-muted">
                          {factsOf(entry, scopeName(projects, entry.scope === "org" ? null : entry.project))}
                        </p>
                        {!entry.canModify && <p className="text-label text-faint">{NOT_A_MEMBER}</p>}
                      </div>
                    </li>
                  );
                })}
              </ul>
            )
          }
        </ReadState>
        <BrainLogPager
          page={pages.page}
          shown={query.isPlaceholderData ? null : (query.data?.entries.length ?? null)}
          total={query.data?.total}
          next={query.isPlaceholderData ? null : (query.data?.next ?? null)}
          onNext={pages.goNext}
          onBack={pages.goBack}
        />
        {/* This bar stays at the bottom, and also covers the padding that the dialog has below its content. */}
        <div className="sticky -bottom-4 flex flex-wrap items-center gap-3 border-t border-hairline bg-surface-1 py-2.5">
          {selected.length >= MAX_SELECTED && (
            <span className="text-muted">At most 50 entries at a time.</span>
          )}
          {status && <span role="status">{status}</span>}
          <Button
            type="button"
            size="sm"
            className="ml-auto"
            disabled={selected.length === 0}
            onClick={() => setRemoving(true)}
          >
            Remove selected ({selected.length})
          </Button>
        </div>
      </ListWithDetail>
      {isRemoving && (
        <BulkRemoveDialog
          entries={selected}
          onClose={() => setRemoving(false)}
          onGone={drop}
          onDone={(text) => {
            // The dialog is unmounted here, so its result text has to be kept in this component.
            // It stays in the bottom bar until the next tick or filter change.
            setRemoving(false);
            setStatus(text);
          }}
        />
      )}
    </>
  );
}

/**
 * Joins the facts with dots and leaves out the empty ones. The days are compared as text, so an
 * entry that was changed on the day it was created gets no "changed" part. An entry added by a
 * person without a recorded author shows "Person".
 */
function factsOf(entry: BrainLogEntry, scope: string): string {
  const created = dayText(entry.createdAt);
  const updated = dayText(entry.updatedAt);
  return [
    scope,
    entry.addedBy === "person" ? entry.author || "Person" : brainOriginLabels[entry.addedBy],
    created,
    updated !== created && `changed ${updated}`,
    entry.type,
    entry.pinned && "pinned",
  ]
    .filter(Boolean)
    .join(" · ");
}

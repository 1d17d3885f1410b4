/*
 * Shows the removed entries with filters, pages, a detail view and their blocked sources. Two
 * separate reads feed it: the entries follow the filter and cursor of `useCursorPages`, while the
 * blocked sources arrive as one list and are matched to the entries here. Sources that belong to
 * no entry are listed at the end. All actions report through the shared `events` into a single
 * `result`, shown above the list, so the message outlives the row it came from.
 */
import { keepPreviousData } from "@tanstack/react-query";
import { useState } from "react";
import type {
  BlockedSource,
  BrainLogEntry,
  BrainLogEntryFilter,
} from "../../../../common/records/brain-log.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Failure } from "../../../kit/failure.js";
import { ListWithDetail } from "../../../kit/list-with-detail.js";
import { cloudRead, rpc } from "../../../kit/rpc.js";
import { dayTimeText } from "../../../shell/dates.js";
import { ReadState } from "../../../shell/read-state.js";
import { AllOptionSelect } from "../all-option-select.js";
import { ENTRY_TYPES } from "../labels.js";
import { scopeName } from "../scopes.js";
import { useCursorPages } from "../use-cursor-pages.js";
import { BrainLogEntryDetail } from "./entry-detail.js";
import { BrainLogFilters, BrainLogPager } from "./log-filters.js";
import { removalLine } from "./removal-texts.js";
import { EraseEntryDialog, RemovedEntryActions, UnblockSourceControl } from "./removed-entry-actions.js";
import { SourceLabel } from "./source-label.js";
import { StatusBanner } from "./status-banner.js";

/**
 * Kept outside the component, so each render passes the same object to `useCursorPages`.
 */
const START: BrainLogEntryFilter = { status: "blocked" };

/** Lists what was removed from the brain, and which emails and documents are blocked from being loaded again. */
export function BrainLogRemovedTab() {
  const pages = useCursorPages(START);
  // The previous page stays visible while the next one is read. Until then its data is out of
  // date, so the code below dims the list, passes a null cursor so that Next can't use the old
  // one, and passes a null count so that the pager doesn't mistake an old empty page for the new
  // one.
  const query = rpc.brainLog.entries.useQuery(pages.input, {
    ...cloudRead,
    placeholderData: keepPreviousData,
  });
  const sources = rpc.brainLog.sources.useQuery(undefined, cloudRead);
  const projects = rpc.brain.projects.useQuery(undefined, cloudRead).data;
  const [result, setResult] = useState<{ text: string; failed: boolean } | null>(null);
  const [openId, open] = useState<string | null>(null);
  // Holds the whole entry instead of its id, so the dialog keeps its title and sources even if a
  // refresh drops the row from the list.
  const [erasing, erase] = useState<BrainLogEntry | null>(null);
  // Starting an action clears the last message, so a result on screen is never that of an earlier
  // action while a new one runs.
  const events = {
    onBegin: () => setResult(null),
    onDone: (text: string) => setResult({ text, failed: false }),
    onFailed: (text: string) => setResult({ text, failed: true }),
  };
  // Filter changes go through here, so that a message about an earlier action doesn't stay above a
  // different list.
  const change = (part: BrainLogEntryFilter) => {
    setResult(null);
    pages.change(part);
  };
  // Returns the client of the entry's project. If the project isn't found, has no client or isn't
  // loaded yet, the entry's own `project` is used, which can be null.
  const clientOf = (entry: BrainLogEntry) =>
    projects?.projects.find(({ slug }) => slug === entry.project)?.clientBrain ?? entry.project;
  // Finds the blocks to show under an entry: those recorded for it, and those recorded for another
  // entry of the same client that shares a source. If A and B came from the same email under one
  // client and the block names A, it appears under both. The client check matters because the same
  // key can be blocked for another client. Blocks with a null entry are left to `orphans`, so they
  // don't appear twice.
  const blockedOf = (entry: BrainLogEntry) =>
    (sources.data ?? []).filter(
      (source) =>
        source.entry === entry.id ||
        (source.entry !== null &&
          source.client === clientOf(entry) &&
          entry.sources.some(({ key }) => key === source.key)),
    );
  // Neither the filter nor the page narrows this list, so it is the same under each page of
  // entries.
  const orphans = (sources.data ?? []).filter(({ entry }) => entry === null);
  const { filter } = pages;
  return (
    <ListWithDetail
      className="flex flex-col gap-4"
      detail={
        openId === null ? null : (
          <BrainLogEntryDetail id={openId} onClose={() => open(null)} onGone={() => {}} onErase={() => {}} />
        )
      }
    >
      <BrainLogFilters filter={filter} onChange={change} searchLabel="Search the removed entries">
        <AllOptionSelect
          label="Type"
          all="All types"
          options={ENTRY_TYPES}
          value={filter.type}
          onChange={(type) => change({ type })}
        />
      </BrainLogFilters>
      {result && <StatusBanner failed={result.failed}>{result.text}</StatusBanner>}
      {erasing && (
        <EraseEntryDialog
          entry={erasing}
          onClose={() => erase(null)}
          onErase={events.onBegin}
          onErased={(text) => {
            // After a success `EraseEntryDialog` calls only `onErased`, not `onClose`, so the
            // dialog must be closed here. It goes before the result is set, and both updates
            // appear together.
            erase(null);
            events.onDone(text);
          }}
          onFailed={events.onFailed}
        />
      )}
      <ReadState query={query} waiting="Loading.">
        {({ entries }) => (
          <>
            {entries.length === 0 && <p className="py-6 text-center text-muted">No removed entries match.</p>}
            <ul className={query.isPlaceholderData ? "opacity-60" : ""}>
              {entries.map((entry) => (
                <li
                  key={entry.id}
                  className="flex flex-wrap items-start justify-between gap-3 border-t border-hairline py-3 first:border-t-0"
                >
                  <div className="min-w-0 flex-1 basis-72">
                    <button
                      type="button"
                      onClick={() => open(entry.id)}
                      className="text-left font-medium wrap-anywhere hover:underline"
                    >
                      {entry.title}
                    </button>
                    <p className="text-label text-muted">
                      {scopeName(projects, entry.scope === "org" ? null : entry.project)} ·{" "}
                      {removalLine(entry)}
                    </p>
                    {entry.removed?.reason && (
                      <p className="text-label text-muted">Reason: {entry.removed.reason}</p>
                    )}
                    {blockedOf(entry).map((source) => (
                      <p key={`${source.client} ${source.key}`} className="text-label">
                        Blocked: <SourceLabel title={source.title} kind={source.kind} url={source.url} />{" "}
                        <UnblockSourceControl source={source} {...events} />
                      </p>
                    ))}
                  </div>
                  <RemovedEntryActions entry={entry} onErase={() => erase(entry)} {...events} />
                </li>
              ))}
            </ul>
            <BrainLogPager
              page={pages.page}
              shown={query.isPlaceholderData ? null : entries.length}
              total={query.data?.total}
              next={query.isPlaceholderData ? null : (query.data?.next ?? null)}
              onNext={pages.goNext}
              onBack={pages.goBack}
            />
            {sources.error && <Failure>{errorSentence(sources.error)}</Failure>}
            {orphans.length > 0 && (
              <section aria-label="Blocked emails and documents with no entry">
                <h4 className="pb-1 font-semibold">Blocked emails and documents with no entry</h4>
                {orphans.map((source) => (
                  <p key={`${source.client} ${source.key}`} className="text-label">
                    {orphanText(source, scopeName(projects, source.client))}{" "}
                    <UnblockSourceControl source={source} {...events} />
                  </p>
                ))}
              </section>
            )}
          </>
        )}
      </ReadState>
    </ListWithDetail>
  );
}

/**
 * Describes a block that has no entry title to show. Facts that are missing are dropped along with
 * their separator: an email of client "Acme" with neither `by` nor `at` gives "An email · Acme ·
 * blocked".
 */
function orphanText({ kind, by, at }: BlockedSource, client: string): string {
  const facts = [
    kind === "email" ? "An email" : "A document",
    client,
    by ? `blocked by ${by}` : "blocked",
    at && dayTimeText(at),
  ];
  return facts.filter(Boolean).join(" · ");
}

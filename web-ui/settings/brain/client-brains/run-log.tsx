/*
 * Lets the user pick one of a client's load runs and shows what was read in it, which facts came
 * from each item and what was skipped. The list of runs supplies the status and the counts, and a
 * second query supplies the items of the picked run. Both poll while they see a run in progress.
 * Because the two are read separately, the end of a run, which the list reports, triggers one more
 * read of the items.
 */
import { useEffect, useRef, useState } from "react";
import type { BrainRun, RunDetailGroup } from "../../../../common/records/brain-load.js";
import { settingsPaths } from "../../../../common/settings-paths.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Failure } from "../../../kit/failure.js";
import { DraftSectionContext } from "../../../kit/forms/use-draft.js";
import { LinkButton } from "../../../kit/link-button.js";
import { ListWithDetail } from "../../../kit/list-with-detail.js";
import { cloudRead, largeAnswer, rpc } from "../../../kit/rpc.js";
import { SearchableSelect } from "../../../kit/searchable-select.js";
import { openSettingsPath } from "../../../kit/text-with-settings-paths.js";
import { dayTimeText } from "../../../shell/dates.js";
import { pageCache } from "../../../shell/page-cache.js";
import { ReadState } from "../../../shell/read-state.js";
import { groupSkipped, type SkippedGroup } from "../labels.js";
import { BrainLogEntryDetail } from "../log/entry-detail.js";
import { BrainLogEventRow } from "../log/event-row.js";
import { eventTitleLine } from "../log/event-texts.js";
import { SourceLabel } from "../log/source-label.js";
import { useFactAllows } from "../log/use-fact-allows.js";
import { scopeName } from "../scopes.js";
import { RunFailures } from "./run-failures.js";
import { runFactCounts } from "./run-texts.js";

/**
 * Used for the list of runs as well as for the items of a running one.
 */
const POLL_MS = 5_000;
/** Where the user can continue edits that they leave unsaved here. */
const BRAIN_LOG = {
  name: `${settingsPaths.brain.label} → ${settingsPaths.brain.tabs.brainLog}`,
  // A function, so that the settings page opens only when the user asks for it.
  open: () => openSettingsPath({ section: "brain", tab: "brainLog" }),
};
/**
 * Needs an entry for each status, because the text is appended to the run's label without a check.
 * A finished run is the normal case and gets no addition.
 */
const suffixes = { done: "", running: " · running", failed: " · failed", undone: " · undone" };

/** Shows which emails and documents a run has read, and what happened to the facts in them. */
export function LoadRunLog({ clientSlug }: { clientSlug: string }) {
  // Whether the user is an admin is asked again after a minute at the earliest, unlike the runs,
  // which may change every few seconds.
  const access = rpc.brainLog.access.useQuery(undefined, { staleTime: 60_000 });
  const query = rpc.brainLoad.runs.useQuery(
    { clientSlug },
    {
      ...cloudRead,
      // Decided anew from the latest answer: polling goes on as long as one of the runs is in
      // progress, even if another one is picked, and stops by itself afterwards.
      refetchInterval: ({ state }) =>
        state.data?.some(({ status }) => status === "running") ? POLL_MS : false,
    },
  );
  const [picked, pick] = useState<string | null>(null);
  // Also wait until it is known whether the user is an admin, because other users only see their own runs.
  const error = (!query.data && query.error) || (!access.data && access.error);
  // An error counts only if there is no data yet. If a later poll fails, the runs that were
  // already read stay on screen.
  if (error) return <Failure>{`Could not read the runs: ${errorSentence(error)}`}</Failure>;
  if (!query.data || !access.data) return <p className="text-muted">Loading.</p>;
  const isAdmin = access.data.isAdmin;
  const runs = isAdmin ? query.data : query.data.filter(({ mine }) => mine);
  // Without a pick, or if the picked run is no longer in the list, show the user's own first run.
  // An admin who has none gets the first run of anybody.
  const run = runs.find(({ id }) => id === picked) ?? runs.find(({ mine }) => mine) ?? runs[0];
  if (!run) return <p className="text-muted">No runs yet.</p>;
  // The key on the detail makes React build it anew for each run. Otherwise an entry opened in one
  // run would stay open beside the next, and the ref that remembers a running state would carry
  // over.
  return (
    <div className="flex flex-col gap-3">
      <SearchableSelect
        aria-label="Run"
        value={run.id}
        options={runs.map(({ id, startedAt, runnerName, status }) => ({
          value: id,
          label: `${dayTimeText(startedAt)} · ${runnerName}${suffixes[status]}`,
        }))}
        placeholder="Pick a run"
        emptyLabel="No matches"
        clearable={false}
        onChange={pick}
      />
      <LoadRunDetail key={run.id} run={run} isAdmin={isAdmin} />
    </div>
  );
}

/**
 * Shows one run. `run` comes from the polled list, so its status and counts can be newer or older
 * than the items, which this component reads itself.
 */
function LoadRunDetail({ run, isAdmin }: { run: BrainRun; isAdmin: boolean }) {
  const { id: runId, clientSlug, startedAt, runnerName, status, counts } = run;
  const isRunning = status === "running";
  const query = rpc.brainLoad.runDetail.useQuery(
    { clientSlug, runId },
    { trpc: largeAnswer, refetchInterval: isRunning ? POLL_MS : false },
  );
  // Starts with the current state, so opening a run that has already ended causes no second read.
  const wasRunning = useRef(isRunning);
  // Polling stops as soon as the run has ended, which can be too early for the last items. If they
  // were read at second 0, the last fact came at second 3 and the list reports the end at second
  // 5, that fact would be missing without this read.
  useEffect(() => {
    if (wasRunning.current && !isRunning)
      void pageCache.brainLoad.runDetail.invalidate({ clientSlug, runId });
    // Must come after the comparison, which needs the previous state.
    wasRunning.current = isRunning;
  }, [isRunning, clientSlug, runId]);
  const projects = rpc.brain.projects.useQuery(undefined, cloudRead).data;
  // The fact whose details are open. Only admins can set it, because the rows get no `onOpen` for
  // other users.
  const [openId, open] = useState<string | null>(null);
  // The facts of all items in one list, so that the hook is called once for the run and not once
  // per item. Empty until the items have been read.
  const facts = query.data?.items.flatMap((item) => item.facts) ?? [];
  const allows = useFactAllows(facts, Date.parse(startedAt), isAdmin);
  // When the detail view reports that entries are gone, `allows` forgets just those. After an
  // erase it is called without ids.
  return (
    <ListWithDetail
      detail={
        openId === null ? null : (
          <DraftSectionContext value={BRAIN_LOG}>
            <BrainLogEntryDetail
              id={openId}
              onClose={() => open(null)}
              onGone={(ids) => allows?.forget(ids)}
              onErase={() => allows?.forget()}
            />
          </DraftSectionContext>
        )
      }
    >
      <ReadState query={query} waiting="Loading.">
        {(detail) => {
          // An empty log has two explanations: a brain that is too old to record items, or a run
          // without any. The first is given only if there are no skipped items either, and neither
          // while the run is still in progress.
          const { items, skipped, tooOld } = detail;
          const words = runFactCounts(detail, counts);
          return (
            <div className="flex flex-col gap-3">
              <p className="digits">
                <b className="font-semibold">Run {dayTimeText(startedAt)}</b>{" "}
                <span className="text-muted">{[`by ${runnerName}`, ...words].join(" · ")}</span>
              </p>
              {isRunning && <p className="text-muted">Still running. This log fills as it goes.</p>}
              <RunFailures run={run} />
              {items.length === 0 && !isRunning && (
                <p className="text-muted">
                  {tooOld && skipped.length === 0
                    ? "Your brain needs an update before it can show this."
                    : "No emails or documents are recorded for this run."}
                </p>
              )}
              {items.map((item) => (
                <section
                  key={`${item.part} ${item.key}`}
                  className="rounded-card border border-hairline px-3.5 py-2.5 [contain-intrinsic-size:auto_8rem] [content-visibility:auto]"
                >
                  <h5 className="font-medium">
                    <ItemHeading item={item} />
                  </h5>
                  {item.failed && (
                    <p className="text-blocked wrap-anywhere">
                      {`Could not be loaded. ${item.failed.permanent ? "It failed 3 times, so it is not tried again." : "The next run tries it again."} ${item.failed.reason}`}
                    </p>
                  )}
                  {item.facts.length === 0 && !item.failed && <p className="text-muted">No facts found.</p>}
                  <ul>
                    {item.facts.map((fact) => (
                      <BrainLogEventRow
                        key={fact.id}
                        fact={fact}
                        title={eventTitleLine(fact)}
                        nameOf={(slug) => scopeName(projects, slug)}
                        allows={allows}
                        onOpen={isAdmin ? open : undefined}
                      />
                    ))}
                  </ul>
                </section>
              ))}
              {groupSkipped(skipped, counts?.skipped ?? {}).map((group) => (
                <SkippedGroupLine key={group.why} group={group} />
              ))}
            </div>
          );
        }}
      </ReadState>
    </ListWithDetail>
  );
}

/**
 * Undo steps and facts without a recorded source have no document to name or link, so they get a
 * fixed text.
 */
function ItemHeading({ item: { part, title, kind, date, url } }: { item: RunDetailGroup }) {
  if (part === "undo") return "Undo of this run";
  if (part === "unrecorded") return "Email or document not recorded";
  return <SourceLabel title={title} kind={kind} date={date} url={url} />;
}

/**
 * The count comes first and doesn't depend on the titles, which can be missing. Without them there
 * is nothing to unfold, so the button is left out.
 */
function SkippedGroupLine({ group: { count, why, titles } }: { group: SkippedGroup }) {
  // Each group has its own state. The caller uses the reason as the key, so an open group stays
  // open when polling brings new counts.
  const [isOpen, setOpen] = useState(false);
  return (
    <div className="text-muted">
      <p>
        {`${count.toLocaleString()} skipped: ${why} `}
        {titles.length > 0 && (
          <>
            <LinkButton aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
              {isOpen ? "Hide" : "Show"}
            </LinkButton>{" "}
            <span className="text-label text-faint">(this computer only)</span>
          </>
        )}
      </p>
      {isOpen && (
        <ul className="max-h-60 list-disc overflow-y-auto pl-5 text-label">
          {titles.map((title, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two documents may have the same title.
            <li key={index} className="wrap-anywhere">
              {title}
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}

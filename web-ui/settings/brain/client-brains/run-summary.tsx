/*
 * Shows how the loads of one client's brain went and offers the actions on them. Two sources feed
 * the page: the list in `runs`, and the job named by `launch`, which is polled until it ends. The
 * end of that job invalidates the cached lists, so the finished run can then arrive through
 * `runs`. Undo, reload and remove ask first and then go through `act`, which reports the outcome
 * and refreshes. They share one busy flag with the sync button, so a second change can't start
 * from here while one is under way.
 */
import { skipToken } from "@tanstack/react-query";
import { type ReactNode, useEffect, useState } from "react";
import type { BrainLoadProfile, BrainRun } from "../../../../common/records/brain-load.js";
import { Button } from "../../../kit/button.js";
import { counted } from "../../../kit/counted.js";
import { confirmDialog } from "../../../kit/dialog-queue.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Failure } from "../../../kit/failure.js";
import { longCall, rpc, server } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { dayTimeText } from "../../../shell/dates.js";
import { pageCache } from "../../../shell/page-cache.js";
import { refusalCode } from "../../../shell/refusal.js";
import { RunFailures } from "./run-failures.js";
import { newestFirst, runLine, runToUndo } from "./run-texts.js";

/** The last run that this page knows of, or the reason why it couldn't be started. */
export interface Launch {
  /**
   * Without an id nothing is polled, and the page relies on `isUnderWay` alone.
   */
  jobId?: string | null;
  error?: string;
}

interface LoadRunSummaryProps {
  profile: BrainLoadProfile;
  /**
   * Holds the runs of other people too. They are told apart by `mine`, and the order doesn't
   * matter because the component sorts them.
   */
  runs: readonly BrainRun[];
  /**
   * If set, this text takes the place of the last run's line, and the failures of that run are
   * hidden.
   */
  runError: string | undefined;
  departmentName: string;
  /** Whether the setup was saved for another organization. It then loads nothing here. */
  isForeign: boolean;
  launch: Launch | undefined;
  /** Whether a run is active. It may have been started by the schedule or in another window. */
  isUnderWay: boolean;
  onSync: () => Promise<void>;
  logButton: ReactNode;
  onEdit: () => void;
}

const POLL_MS = 2_000;

/**
 * Invalidates the three caches together, because the end of a run or an undo can change what each
 * of them shows. The promise settles when all three are done, which lets `act` keep the buttons
 * disabled until then.
 */
export async function refreshRuns(): Promise<void> {
  const { brainLoad } = pageCache;
  await Promise.all([
    brainLoad.list.invalidate(),
    brainLoad.runs.invalidate(),
    brainLoad.runDetail.invalidate(),
  ]);
}

/** Shows the last runs that filled a client's brain, and lets the user start or undo one. */
export function LoadRunSummary(props: LoadRunSummaryProps) {
  const { profile, runs, runError, departmentName, isForeign, launch, isUnderWay, logButton, onEdit } = props;
  const { clientSlug, clientName, schedule } = profile;
  const [isBusy, setBusy] = useState(false);
  const { jobId, error: startError } = launch ?? {};
  // `skipToken` keeps the query idle while there is no job id. Retries are off because the
  // interval repeats the request anyway. Polling stops on NOT_FOUND or on a status other than
  // "running". With any other error and no data yet, the next request follows after 2 seconds.
  const query = rpc.brainLoad.job.useQuery(jobId ? { jobId } : skipToken, {
    retry: false,
    // Keep polling while the server can't be reached, because the run may still be active.
    refetchInterval: ({ state }) =>
      refusalCode(state.error) === "NOT_FOUND" || (state.data && state.data.status !== "running")
        ? false
        : POLL_MS,
  });
  // Whether the server no longer knows the run, because it was restarted.
  const isLost = refusalCode(query.error) === "NOT_FOUND";
  // A failed poll leaves the data of the previous one in the query, and that may still say
  // "running". It is dropped here so that a lost job isn't shown as active.
  const job = isLost ? undefined : query.data;
  // Stays false while the first answer is pending, since a job without data is neither lost nor
  // ended.
  const isOver = !!jobId && (isLost || (job !== undefined && job.status !== "running"));
  // `isUnderWay` comes from the parent and can lag behind the poll, so a known end of the launched
  // job overrides it. Example: `isUnderWay` is still true and the job reports "failed", so
  // `isOver` is true and the page stops saying "Running". Without a job id `isOver` is false and
  // `isUnderWay` decides.
  const isRunning = isUnderWay ? !isOver : job?.status === "running";
  // Depends on `isOver` alone, so the refresh happens once when the job ends and not on each poll
  // or render.
  useEffect(() => {
    if (isOver) void refreshRuns();
  }, [isOver]);

  const sorted = newestFirst(runs);
  // Filtering keeps the order, so the first element is the user's newest run.
  const mine = sorted.filter((run) => run.mine);
  const last = mine[0];
  // This can be an older run than `last`. If the newest run is already undone and the one before
  // it created 3 entries, the button undoes the one before.
  const undoable = runToUndo(mine);
  // Keeps the newest run for each `runnerName` among other people's runs. `findIndex` returns the
  // first match in the sorted list, so a run stays only if it is that match. Example: with runs of
  // X at index 0 and 2, the search gives 0 for both, and the run at index 2 is dropped.
  const others = sorted.filter(
    (run, index) =>
      !run.mine && sorted.findIndex((other) => !other.mine && other.runnerName === run.runnerName) === index,
  );
  // Runs a confirmed change. The text that `change` returns becomes a toast, and null means no
  // toast. The refresh also follows a failure, so the page shows the state that the server is in.
  // The buttons stay disabled until the refresh is done.
  const act = async (change: () => Promise<string | null>) => {
    setBusy(true);
    try {
      const said = await change();
      if (said) showToast(said, "success");
    } catch (error) {
      showToast(errorSentence(error), "error");
    }
    await refreshRuns();
    setBusy(false);
  };
  // Doesn't use `act`: a start error is shown from `launch`, and the refresh follows when the
  // launched job is over.
  const syncNow = async () => {
    setBusy(true);
    await props.onSync();
    setBusy(false);
  };
  // The busy flag is set only inside `act`, so cancelling the question leaves everything as it
  // was.
  const undo = async ({ id: runId, startedAt }: BrainRun) => {
    const when = dayTimeText(startedAt);
    const question = `Undo the run of ${when} for ${clientName}? Entries it created are removed.`;
    if (!(await confirmDialog(question, { title: "Undo run", confirmLabel: "Undo", danger: true }))) return;
    await act(async () => {
      const { kept } = await server.brainLoad.undo.mutate({ clientSlug, runId }, longCall);
      // Anything but an array counts as nothing kept. With 2 kept entries the toast tells of those
      // 2 instead of saying that the run is undone.
      const left = Array.isArray(kept) ? kept.length : 0;
      return left > 0
        ? `${counted(left, "entry", "entries")} could not be reverted because a later change replaced them.`
        : `The run of ${when} is undone.`;
    });
  };
  // Starts no run. The server clears the items of the undone run, and they load when the next run
  // takes place.
  const reload = async (runId: string) => {
    const question = `Load the items of this undone run for ${clientName} again on the next run?`;
    if (!(await confirmDialog(question, { title: "Load items again", confirmLabel: "Load again" }))) return;
    await act(async () => {
      const { cleared } = await server.brainLoad.reload.mutate({ clientSlug, runId }, longCall);
      return `${counted(cleared, "item")} will load again on the next run.`;
    });
  };
  // Returns null to `act`, so a successful removal shows no toast and only refreshes the lists.
  const remove = async () => {
    const question = `Remove the setup for ${clientName} from this machine? The brain and its entries stay.`;
    if (!(await confirmDialog(question, { title: "Remove setup", confirmLabel: "Remove", danger: true })))
      return;
    await act(async () => {
      await server.brainLoad.remove.mutate({ clientSlug });
      return null;
    });
  };
  // The latest step is the last element. With no steps yet this is undefined, and the page says
  // just "Running".
  const progress = job?.progress.at(-1);
  return (
    <div className="flex flex-col gap-1.5">
      <p className="text-muted">
        {isForeign
          ? "This was set up for another organization. Save it again to load here."
          : `Loads from Drive and Gmail · ${schedule} · to: ${departmentName}`}
      </p>
      <p className="digits">
        {runError
          ? `Could not read the runs: ${runError}`
          : `My last run: ${last ? runLine(last) : "none yet"}`}
      </p>
      {!runError && last && <RunFailures run={last} />}
      {others.map((run) => (
        <p key={run.id} className="digits text-muted">
          {`${run.runnerName} (${run.groupName ?? "no department"}): ${runLine(run)}`}
        </p>
      ))}
      {mine
        .filter(({ status }) => status === "undone")
        .map((run) => (
          <p key={run.id} className="digits flex flex-wrap items-center gap-2 text-muted">
            {runLine(run)}
            <Button
              type="button"
              variant="ghost"
              size="sm"
              disabled={isBusy}
              onClick={() => void reload(run.id)}
            >
              Load again
            </Button>
          </p>
        ))}
      {(job || isRunning) && (
        <p role="status" className={job?.status === "failed" ? "text-blocked" : "text-muted"}>
          {isRunning
            ? `Running${progress ? `: ${progress}` : ""}`
            : job?.status === "failed"
              ? job.error
              : last?.counts?.failed.length
                ? "Run ended. Not everything could be read."
                : "Run finished."}
        </p>
      )}
      <Failure>{startError}</Failure>
      <div className="flex flex-wrap gap-2 pt-1">
        <Button type="button" size="sm" disabled={isBusy || isRunning} onClick={() => void syncNow()}>
          Sync now
        </Button>
        {logButton}
        <Button
          type="button"
          size="sm"
          variant="ghost"
          disabled={isBusy || isRunning || last?.status === "running" || !undoable}
          onClick={() => undoable && void undo(undoable)}
        >
          Undo my last run
        </Button>
        <Button type="button" size="sm" variant="ghost" onClick={onEdit}>
          Edit
        </Button>
        <Button type="button" size="sm" variant="ghost" disabled={isBusy} onClick={() => void remove()}>
          Remove
        </Button>
      </div>
    </div>
  );
}

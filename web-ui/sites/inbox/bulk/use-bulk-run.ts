import { skipToken } from "@tanstack/react-query";
import { useEffect, useState } from "react";
import { errorSentence } from "../../../kit/error-sentence.js";
import { useReadFailure } from "../../../kit/read-failure.js";
import { rpc } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { startCard } from "../../../shell/cards/start-card.js";
import { KeptState, useKeptState } from "../../../shell/kept-state.js";
import { refusalCode } from "../../../shell/refusal.js";
import { refreshThreads } from "../list/thread-list.js";
import { readRun, type StoredRun, writeRun } from "./stored-run.js";

const POLL_MS = 2_000;

interface RunState {
  run: StoredRun | null;
  /** The card whose agent is being started from the results. */
  startingId: string | null;
}

/** Kept outside of the screen, because starting a card continues when the user leaves it. */
const kept = new KeptState<RunState>({ run: readRun(), startingId: null });

/** Returns the last bulk run, its progress, and whether its results are open. */
export function useBulkRun() {
  const run = useKeptState(kept, (state) => state.run);
  const startingId = useKeptState(kept, (state) => state.startingId);
  const [areResultsOpen, setResultsOpen] = useState(false);
  const query = rpc.inbox.bulkDraftStatus.useQuery(run ? { jobId: run.jobId } : skipToken, {
    retry: false,
    // Keep polling after a failed request. Stop only if the server doesn't know the run.
    refetchInterval: ({ state: { data, error } }) =>
      !isForgotten(error) && (error || data?.status === "running") ? POLL_MS : false,
  });
  const failure = useReadFailure(query);
  const isGone = run !== null && isForgotten(query.error);
  const status = isGone || !run ? undefined : query.data;
  const jobId = run?.jobId;
  const isOver = status !== undefined && status.status !== "running";

  useEffect(() => {
    // Forget the run. The results dialog still says that the results are gone, until the page reloads.
    if (isGone) writeRun(null);
  }, [isGone]);
  useEffect(() => {
    if (isOver && jobId) void refreshThreads();
  }, [isOver, jobId]);

  return {
    run,
    status,
    isGone,
    startingId,
    failure: isGone ? null : failure,
    isRunning: run !== null && !isGone && (status ? status.status === "running" : !failure),
    areResultsOpen,
    checkAgain: () => void query.refetch(),
    openResults: () => setResultsOpen(true),
    closeResults: () => setResultsOpen(false),
    begin: (next: StoredRun) => {
      changeRun(next);
      setResultsOpen(true);
    },
  };
}

export type BulkRun = ReturnType<typeof useBulkRun>;

const isForgotten = (error: unknown) => refusalCode(error) === "NOT_FOUND";

function changeRun(run: StoredRun): void {
  writeRun(run);
  kept.change({ run });
}

/** Starts a card from the results of a run. Does nothing while another card is being started. */
export async function startCardOfRun(slug: string, cardId: string): Promise<void> {
  const { run, startingId } = kept.get();
  if (!run || startingId) return;
  kept.change({ startingId: cardId });
  const isStarted = await startCard(
    { slug, cardId },
    { onFailed: (error) => showToast(`Starting the card failed: ${errorSentence(error)}`, "error") },
  );
  kept.change({ startingId: null });
  const now = kept.get().run;
  if (isStarted && now?.jobId === run.jobId) changeRun({ ...now, started: [...now.started, cardId] });
}

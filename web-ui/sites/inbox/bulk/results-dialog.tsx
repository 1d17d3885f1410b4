/*
 * Renders the state that the bulk run's hook reports as a single view inside a modal. `Results`
 * tests the states in a fixed order: run gone, read failure, nothing loaded yet, running, failed,
 * and finally the finished items. The dialog keeps no state, so closing it only flips the hook's
 * flag and the run goes on.
 */
import type { BulkDraftItem, BulkDraftStatus } from "../../../../common/mail/bulk-draft.js";
import type { InboxThread } from "../../../../common/mail/inbox.js";
import { Button } from "../../../kit/button.js";
import { Spinner } from "../../../kit/loading.js";
import { Modal } from "../../../kit/modal.js";
import { ResultSections } from "./result-sections.js";
import type { RunRow } from "./stored-run.js";
import type { BulkRun } from "./use-bulk-run.js";

interface ResultsDialogProps {
  bulk: BulkRun;
  /** The threads as they are now, not as they were when the run started. */
  threads: readonly InboxThread[];
  onOpenCard?: ((slug: string, cardId: string) => void) | undefined;
  onAssign: (row: RunRow) => void;
}

/** Shows what the last bulk run did with each thread. */
export function ResultsDialog(props: ResultsDialogProps) {
  const { closeResults } = props.bulk;
  return (
    <Modal
      open
      size="lg"
      title="Draft replies"
      onClose={closeResults}
      footer={
        <Button type="button" onClick={closeResults}>
          Close
        </Button>
      }
    >
      <Results {...props} />
    </Modal>
  );
}

/**
 * `actions` collects `threads`, `onOpenCard` and `onAssign`, which go unchanged to the result
 * sections.
 */
function Results({ bulk, ...actions }: ResultsDialogProps) {
  const { isGone, failure, status, run, checkAgain } = bulk;
  // Must come first: for a forgotten run the hook clears both `failure` and `status`, so the later
  // checks would show a spinner that never ends.
  if (isGone) return <p className="text-muted">This run's results are no longer available.</p>;
  if (failure) {
    return (
      <div role="alert" className="flex flex-wrap items-center gap-3">
        <p className="text-blocked wrap-anywhere">{failure}</p>
        <Button type="button" size="sm" onClick={checkAgain}>
          Check again
        </Button>
      </div>
    );
  }
  if (!status || !run) {
    return (
      <p className="flex justify-center p-6 text-muted">
        <Spinner className="size-6!" />
      </p>
    );
  }
  // Shows only the newest progress line. With an empty list, `at(-1)` is undefined and the
  // starting text appears.
  if (status.status === "running") {
    return (
      <p className="flex items-center gap-2 text-muted wrap-anywhere">
        <Spinner /> {status.progress.at(-1) ?? "Starting the run..."}
      </p>
    );
  }
  // `||` also replaces an empty error text with "unknown error".
  if (status.status === "failed") {
    return (
      <p className="text-blocked wrap-anywhere">{`The run failed: ${status.error || "unknown error"}`}</p>
    );
  }
  return <ResultSections items={itemsOf(status)} run={run} startingId={bulk.startingId} {...actions} />;
}

/**
 * A status without a result gives an empty list, so the sections needn't handle null.
 */
const itemsOf = ({ result }: BulkDraftStatus): BulkDraftItem[] => result?.items ?? [];

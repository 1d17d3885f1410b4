/*
 * Starts a bulk run that drafts replies for the chosen threads. The user picks what happens with
 * mails that ask for work, and may tick the cards to start. `begin` sends the thread ids, the card
 * mode and the ticked ids in one request. When the server answers with a job id, the dialog hands
 * a `StoredRun` with the job and its rows to `onStarted`, and doesn't call `onClose` itself. A
 * failure is shown inside the dialog, where the user can try again.
 */
import { useState } from "react";
import { BULK_DRAFT_MAX_THREADS, type BulkCardMode } from "../../../../common/mail/bulk-draft.js";
import type { InboxThread } from "../../../../common/mail/inbox.js";
import { Button } from "../../../kit/button.js";
import { counted } from "../../../kit/counted.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Spinner } from "../../../kit/loading.js";
import { Modal } from "../../../kit/modal.js";
import { longCall, rpc } from "../../../kit/rpc.js";
import { TickBox } from "../../../kit/tick-box.js";
import { useAction } from "../../../kit/use-action.js";
import { readCardMode, type StoredRun, writeCardMode } from "./stored-run.js";

/**
 * The radio buttons, in the order shown. `value` is both sent to the server and remembered for the
 * next run.
 */
const modes: readonly { value: BulkCardMode; label: string; hint: string }[] = [
  { value: "create", label: "Create the card", hint: "You start each card from the results." },
  {
    value: "create-and-start",
    label: "Create and start",
    hint: "A Claude session starts on the cards you tick.",
  },
];

interface BulkDraftDialogProps {
  threads: readonly InboxThread[];
  onClose: () => void;
  onStarted: (run: StoredRun) => void;
}

export function BulkDraftDialog({ threads, onClose, onStarted }: BulkDraftDialogProps) {
  // Passed as a function, so the stored mode is read when the dialog mounts and not on later
  // renders.
  const [mode, setMode] = useState(readCardMode);
  // Ids of the threads whose card should start. They survive a switch to "create" and back.
  const [ticked, setTicked] = useState<ReadonlySet<string>>(new Set());
  const [error, setError] = useState<string | null>(null);
  const send = useAction(rpc.inbox.bulkDraft, {
    trpc: longCall,
    onDone: ({ jobId }, sent) => {
      // Keeps just the threads that were sent, because `threads` may have changed while the
      // request ran. A sent thread that has left the list by then gets no row.
      const rows = threads
        .filter(({ threadId }) => sent.threadIds.includes(threadId))
        .map(({ threadId, subject, from, suggestedSlug }) => ({
          threadId,
          subject,
          from,
          suggestedSlug,
        }));
      onStarted({ jobId, rows, started: [] });
    },
    onFailed: (failure) => setError(errorSentence(failure)),
  });
  const count = threads.length;
  const strays = threads.filter(({ project }) => project === null).length;
  // Blocks the button and turns the hint below into a warning. The list isn't cut to the limit:
  // the user has to select fewer threads.
  const isTooMany = count > BULK_DRAFT_MAX_THREADS;
  const ids = threads.map(({ threadId }) => threadId);
  // Follows the order of the list, not of the ticks: ticking "c" and then "a" among "a", "b", "c"
  // gives ["a", "c"]. The filter also drops ticked ids that are no longer listed. In the mode
  // "create" the ticks are ignored.
  const startThreadIds = mode === "create-and-start" ? ids.filter((id) => ticked.has(id)) : [];
  const begin = () => {
    // Removes the message of an earlier attempt, so it doesn't stay on screen during the new one.
    setError(null);
    send.run({ threadIds: ids, cardMode: mode, startThreadIds });
  };
  const tick = (id: string) => {
    // A changed copy, because React skips the update if it gets the same set.
    const next = new Set(ticked);
    // `delete` returns false if the id wasn't ticked, and only then is it added.
    if (!next.delete(id)) next.add(id);
    setTicked(next);
  };
  return (
    <Modal
      open
      title={`Draft replies for ${counted(count, "thread")}`}
      isBusy={send.isBusy}
      onClose={onClose}
      footer={
        <>
          <Button type="button" variant="ghost" disabled={send.isBusy} onClick={onClose}>
            Cancel
          </Button>
          <Button
            type="button"
            variant="primary"
            disabled={isTooMany || count === 0 || send.isBusy}
            onClick={begin}
          >
            {send.isBusy && <Spinner />}
            {`Draft ${counted(count, "reply", "replies")}`}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <p className="text-muted">
          Each thread is read in full and matched to a project. The reply is saved as a Gmail draft in the
          thread. Nothing is sent.
        </p>
        {strays > 0 && (
          <p className="text-warn">
            {`${counted(strays, "thread")} without a project: skipped if the mails don't tell whose they are.`}
          </p>
        )}
        <fieldset className="flex flex-col gap-2.5">
          <legend className="mb-2 font-medium">When an email asks for work</legend>
          {modes.map(({ value, label, hint }) => (
            <label key={value} className="flex cursor-pointer items-start gap-2.5">
              <input
                type="radio"
                name="bulk-card-mode"
                value={value}
                checked={mode === value}
                onChange={() => {
                  setMode(value);
                  // Stored on the choice itself, so it is kept even if the user cancels.
                  writeCardMode(value);
                }}
                className="mt-0.5 size-4 shrink-0"
              />
              <span>
                {label}
                <span className="block text-label text-muted">{hint}</span>
              </span>
            </label>
          ))}
        </fieldset>
        {mode === "create-and-start" && (
          <div className="flex flex-col gap-2">
            <p className="text-label text-muted">
              Only the first ticked card starts now; the others get a Start next button.
            </p>
            <ul className="max-h-48 overflow-y-auto rounded-control border border-hairline p-1">
              {threads.map(({ threadId, subject }) => (
                <li key={threadId}>
                  <label className="flex min-h-8 cursor-pointer items-center gap-2 rounded-control px-2 hover:bg-surface-2">
                    <TickBox
                      aria-label={`Start ${subject || "(no subject)"}`}
                      checked={ticked.has(threadId)}
                      onChange={() => tick(threadId)}
                    />
                    <span className="text-muted">Start</span>
                    <span className="min-w-0 truncate">{subject || "(no subject)"}</span>
                  </label>
                </li>
              ))}
            </ul>
          </div>
        )}
        {isTooMany ? (
          <p className="text-warn">Pick 25 or fewer</p>
        ) : (
          <p className="text-label text-faint">
            Up to 25 threads per run. Your card choice is kept for next time.
          </p>
        )}
        {error && (
          <p role="alert" className="text-blocked wrap-anywhere">
            {error}
          </p>
        )}
      </div>
    </Modal>
  );
}

/*
 * Asks before a session or template is deleted, in one of two dialogs. Without a tracked card, it
 * is a plain confirmation. With a card, the user can also complete the card first, which ends the
 * agent, completes the card, waits for the time and deletes the session only after that. The two
 * ways to delete directly share one function, and the longer way stops early wherever going on
 * could lose time unannounced.
 */
import { formatElapsed } from "../../../common/time/clock.js";
import { Button } from "../../kit/button.js";
import { ConfirmDialog } from "../../kit/confirm-dialog.js";
import { Modal } from "../../kit/modal.js";
import { showToast } from "../../kit/toast-store.js";
import { useIsUnderWay } from "../../shell/under-way.js";
import type { SessionRow } from "../model/session-list.js";
import { CardName } from "../session/leaving.js";
import { discardSession, endSession } from "../session/session-actions.js";
import { hasHoursLeft, useCanLogTime, useCompleteTrackedCard } from "../setup/complete-tracked-card.js";

/**
 * Shown as a toast, because the dialog is already closed when it turns out that time is left.
 */
const KEPT =
  "The session was kept so its unlogged time isn't lost; log it from the session's Timer, then delete it.";
const WITH_LOG =
  "Deleting abandons the card in its current column and discards the unlogged time. Complete instead to move it to " +
  "Done and log the time first.";
const WITHOUT_LOG = "Deleting abandons the card in its current column. Complete instead to move it to Done.";
/**
 * Starts with a space, because it is appended to the sentence of WITHOUT_LOG. It is shown only if
 * there is unlogged time to lose.
 */
const TIME_GOES =
  " The unlogged time is deleted either way, since Teamwork isn't connected (Settings → Connections → Integrations).";

/**
 * Returns the dialog's title. It contains the full name, because tiles truncate it, and the names of copies only differ
 * at the end.
 */
function questionFor(row: SessionRow | undefined): string {
  // The row can vanish from the list while the dialog is still open, so the title has to work
  // without a name.
  if (!row) return "Delete session?";
  const name = `"${row.name || "Untitled session"}"`;
  return row.isTemplate ? `Delete the template ${name}?` : `Delete ${name}?`;
}

interface DeleteSessionDialogProps {
  sessionId: string;
  /** The session as the list shows it. Undefined once it is deleted. */
  row: SessionRow | undefined;
  onClose: () => void;
}

export function DeleteSessionDialog({ sessionId, row, onClose }: DeleteSessionDialogProps) {
  const { complete, isCompleting } = useCompleteTrackedCard(sessionId);
  const isEnding = useIsUnderWay(`end ${sessionId}`);
  // Covers both slow steps of completing, so that no button can start a second deletion in
  // between.
  const isBusy = isCompleting || isEnding;
  // Compared with false everywhere below, so any other value, such as one that isn't known yet, is
  // treated as if time can be logged.
  const canLog = useCanLogTime();
  // Null for a missing row and for zero time alike, so the texts below can simply test it to leave
  // out the part about time.
  const unlogged = row && row.unloggedMs > 0 ? formatElapsed(row.unloggedMs) : null;
  // Closes the dialog at once and lets the deletion go on without it.
  const discard = () => {
    onClose();
    void discardSession(sessionId);
  };
  // Also catches a row that is already gone, so everything below can rely on a card.
  if (!row?.cardLink) {
    return (
      <ConfirmDialog
        title={questionFor(row)}
        message={
          "This deletes it with everything in its tools: saved prompts, notes, clips and side chats" +
          `${unlogged ? `, and ${unlogged} of unlogged time` : ""}. It cannot be undone.`
        }
        confirmLabel="Delete"
        onCancel={onClose}
        onConfirm={discard}
      />
    );
  }
  const completeThenDelete = async () => {
    // End the session first, because the time that its agent is working right now can only be logged afterwards.
    if (row.running && !(await endSession(sessionId))) return;
    // A falsy result leaves the dialog open and the session in place, so the user can try again or
    // choose another way.
    const done = await complete();
    if (!done) return;
    onClose();
    // The card is complete by now, but its time may not be. Checking for leftover hours before
    // this has settled could find time that is just being logged.
    await done.time;
    // Keep the session if it still has unlogged time. Without Teamwork, delete it anyway, because the dialog has warned
    // that the time will be lost.
    const isKept = canLog !== false && (await hasHoursLeft(sessionId).catch(() => true));
    // If time can't be logged, isKept is false without asking, and the session goes. If it can and
    // the check fails, the failure counts as time left, and the session stays.
    if (!isKept) await discardSession(sessionId);
    else showToast(KEPT, "info");
  };
  return (
    <Modal
      open
      title="This session tracks a card"
      isBusy={isBusy}
      onClose={onClose}
      footer={
        <>
          <Button type="button" variant="ghost" size="sm" disabled={isBusy} onClick={onClose}>
            Cancel
          </Button>
          <Button type="button" variant="danger" size="sm" disabled={isBusy} onClick={discard}>
            Delete anyway
          </Button>
          <Button
            type="button"
            variant="primary"
            size="sm"
            disabled={isBusy}
            onClick={() => void completeThenDelete()}
          >
            {canLog === false ? "Complete, then delete" : "Complete & log, then delete"}
          </Button>
        </>
      }
    >
      <p className="text-muted">
        <CardName {...row.cardLink} /> is tracked by this session
        {unlogged && (
          <>
            {" "}
            with <span className="font-mono text-label text-ink">{unlogged}</span> of unlogged time
          </>
        )}
        . {canLog === false ? WITHOUT_LOG : WITH_LOG}
        {canLog === false && unlogged && TIME_GOES}
      </p>
    </Modal>
  );
}

import { formatElapsed } from "../../../common/time/clock.js";
import { Button } from "../../kit/button.js";
import { ConfirmDialog } from "../../kit/confirm-dialog.js";
import { Modal } from "../../kit/modal.js";
import type { SessionRow } from "../model/session-list.js";
import { CardName } from "../session/leaving.js";
import { discardSession } from "../session/session-actions.js";
import { useCompleteTrackedCard } from "../setup/complete-tracked-card.js";

interface DeleteSessionDialogProps {
  sessionId: string;
  /** Undefined once the session is gone. */
  row: SessionRow | undefined;
  onClose: () => void;
}

export function DeleteSessionDialog({ sessionId, row, onClose }: DeleteSessionDialogProps) {
  const { complete, isCompleting } = useCompleteTrackedCard(sessionId);
  const discard = () => {
    onClose();
    void discardSession(sessionId);
  };
  if (!row?.cardLink) {
    return (
      <ConfirmDialog
        title="Delete session?"
        message="This deletes the session's setup and every prompt in its Saved Prompts. It cannot be undone."
        confirmLabel="Delete"
        onCancel={onClose}
        onConfirm={discard}
      />
    );
  }
  const completeThenDelete = async () => {
    const done = await complete();
    if (!done) return;
    onClose();
    // Hours that the user wanted to log and could not stay with their session.
    if (await done.isTimeSettled) await discardSession(sessionId);
  };
  return (
    <Modal
      open
      title="This session tracks a card"
      isBusy={isCompleting}
      onClose={onClose}
      footer={
        <>
          <Button type="button" variant="ghost" size="sm" disabled={isCompleting} onClick={onClose}>
            Cancel
          </Button>
          <Button type="button" variant="danger" size="sm" disabled={isCompleting} onClick={discard}>
            Delete anyway
          </Button>
          <Button
            type="button"
            variant="primary"
            size="sm"
            disabled={isCompleting}
            onClick={() => void completeThenDelete()}
          >
            Complete & log, then delete
          </Button>
        </>
      }
    >
      <p className="text-muted">
        <CardName {...row.cardLink} /> is tracked by this session
        {row.unloggedMs > 0 && (
          <>
            {" "}
            with <span className="font-mono text-label text-ink">{formatElapsed(row.unloggedMs)}</span> of
            unlogged time
          </>
        )}
        . Deleting abandons the card in its current column and discards the unlogged time. Complete instead to
        move it to Done and log the time first.
      </p>
    </Modal>
  );
}

/*
 * Offers what can still be done after a removal: put the entry back, erase its text, or unblock a
 * source. Each action is confirmed first, then marks itself busy, tells its owner that it begins,
 * calls the server, reports a text, and refreshes the brain views before it stops being busy.
 * Server errors become texts for the user instead of being thrown. The components don't show a
 * success themselves; the owner does, since the row or dialog may be gone by then.
 */
import { useState } from "react";
import type { BlockedSource, BrainLogEntry } from "../../../../common/records/brain-log.js";
import { Button } from "../../../kit/button.js";
import { confirmDialog } from "../../../kit/dialog-queue.js";
import { Failure } from "../../../kit/failure.js";
import { LinkButton } from "../../../kit/link-button.js";
import { Modal } from "../../../kit/modal.js";
import { longCall, server } from "../../../kit/rpc.js";
import { refusalCode } from "../../../shell/refusal.js";
import { invalidateBrainViews, isOutcomeUnknown, mutationErrorText } from "../changes.js";
import { EraseFields } from "./erase-fields.js";
import { goneSentence, isEraseWord, NOT_A_MEMBER, removalResultText } from "./removal-texts.js";

interface ActionEvents {
  /** Called when an action starts, to hide the result of the previous one. */
  onBegin: () => void;
  onDone: (text: string) => void;
  onFailed: (text: string) => void;
}

interface RemovedEntryActionsProps extends ActionEvents {
  entry: BrainLogEntry;
  disabled?: boolean;
  /** Opens an `EraseEntryDialog`. It must not be part of this row, because the row may disappear. */
  onErase: () => void;
}

/**
 * Shared by two confirmations, for allowing an entry again and for unblocking a source.
 */
const OLD_EMAIL = "The old email does not load again. A changed document or another mailbox can load it.";

export function RemovedEntryActions({
  entry,
  disabled,
  onErase,
  onBegin,
  onDone,
  onFailed,
}: RemovedEntryActionsProps) {
  const [isBusy, setBusy] = useState(false);
  // Includes the busy state, so a second click can't start another action on this entry while one
  // is running.
  const isOff = disabled || !entry.canModify || isBusy;
  // If the user declines, this ends before `onBegin`, so the result of an earlier action stays
  // visible.
  const allow = async () => {
    const message = `The entry goes back into the brain, and copies of it are not blocked any more.\n\n${OLD_EMAIL}`;
    const options = { title: `Allow "${entry.title}" again?`, confirmLabel: "Allow again" };
    if (!(await confirmDialog(message, options))) return;
    setBusy(true);
    onBegin();
    try {
      const answer = await server.brainLog.allowEntry.mutate({ id: entry.id }, longCall);
      // An entry that was replaced in the meantime is allowed again but doesn't come back into
      // use, so it needs a different text. A missing answer gets the normal one.
      const isOld = answer?.status === "superseded";
      onDone(
        isOld
          ? "A newer entry replaced this one, so it is back in the history and not in use."
          : "The entry is back in the brain.",
      );
    } catch (error) {
      onFailed(mutationErrorText(error));
    }
    // Also runs after an error, because a failed call may still have changed something on the
    // server. The buttons come back only after this wait, so they don't act on a list that is
    // still being refreshed.
    await invalidateBrainViews();
    setBusy(false);
  };
  return (
    <div className="flex shrink-0 flex-col items-end gap-1">
      <div className="flex gap-2">
        <Button type="button" size="sm" disabled={isOff} onClick={() => void allow()}>
          Allow again
        </Button>
        <Button type="button" size="sm" variant="ghost" disabled={isOff} onClick={onErase}>
          Erase
        </Button>
      </div>
      {!entry.canModify && <p className="text-label text-faint">{NOT_A_MEMBER}</p>}
    </div>
  );
}

interface EraseEntryDialogProps {
  entry: BrainLogEntry;
  onClose: () => void;
  /** Called just before the text is erased, so that the caller can remove copies of it from the screen. */
  onErase: () => void;
  onErased: (text: string) => void;
  /** Called when the user closes the dialog after an error. The entry may have been erased anyway. */
  onFailed: (text: string) => void;
}

export function EraseEntryDialog({ entry, onClose, onErase, onErased, onFailed }: EraseEntryDialogProps) {
  const [word, setWord] = useState("");
  const [isBusy, setBusy] = useState(false);
  // Not cleared when a new attempt starts, because that attempt needs `isUnknown` from the last
  // one: only then does NOT_FOUND mean that the erasure worked. With no earlier unknown result,
  // NOT_FOUND is shown as an error.
  const [failure, setFailure] = useState<{ text: string; isUnknown: boolean } | null>(null);
  const erase = async () => {
    setBusy(true);
    onErase();
    try {
      const answer = await server.brainLog.erase.mutate({ id: entry.id, confirm: "erase" }, longCall);
      // The answer's flag becomes a count of 0 or 1. With 1 the text adds that nothing was blocked
      // and the same fact can return.
      onErased(removalResultText(true, 1, answer?.canReturn ? 1 : 0));
    } catch (error) {
      // If the entry no longer exists, a previous attempt with an unknown result has erased it.
      if (refusalCode(error) === "NOT_FOUND" && failure?.isUnknown) onErased(goneSentence(1));
      else setFailure({ text: mutationErrorText(error), isUnknown: isOutcomeUnknown(error) });
    }
    await invalidateBrainViews({ isErased: true });
    setBusy(false);
  };
  // Hands the last error to the owner before closing, because the text inside the dialog
  // disappears with it. Without an error, nothing is reported.
  const close = () => {
    if (failure) onFailed(failure.text);
    onClose();
  };
  return (
    <Modal
      open
      title={`Erase "${entry.title}"?`}
      isBusy={isBusy}
      onClose={close}
      footer={
        <>
          <Button type="button" variant="ghost" disabled={isBusy} onClick={close}>
            Cancel
          </Button>
          <Button
            type="button"
            variant="danger"
            disabled={isBusy || !isEraseWord(word)}
            onClick={() => void erase()}
          >
            Erase
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <p>Its text leaves the brain for good. Nobody can undo this.</p>
        <EraseFields count={1} bare={entry.sources.length === 0 ? 1 : 0} word={word} onWord={setWord} />
        <Failure>{failure?.text}</Failure>
      </div>
    </Modal>
  );
}

interface UnblockSourceControlProps extends ActionEvents {
  source: BlockedSource;
}

/** Lets the user unblock an email or document, so that it can be loaded again. */
export function UnblockSourceControl({ source, onBegin, onDone, onFailed }: UnblockSourceControlProps) {
  const { client, key, kind, entry, canModify } = source;
  const [isBusy, setBusy] = useState(false);
  const unblock = async () => {
    // A source with no entry was blocked by itself, so there is no removed entry to mention.
    const rest = entry === null ? "" : "\n\nThe removed entry stays removed.";
    const options = { title: `Unblock this ${kind}?`, confirmLabel: "Unblock" };
    if (!(await confirmDialog(OLD_EMAIL + rest, options))) return;
    setBusy(true);
    onBegin();
    try {
      // A block is addressed by client and key together, so unblocking for one client names that
      // client's block only.
      await server.brainLog.unblockSource.mutate({ client, key }, longCall);
      onDone(`The ${kind} is unblocked.`);
    } catch (error) {
      onFailed(mutationErrorText(error));
    }
    await invalidateBrainViews();
    setBusy(false);
  };
  return (
    <>
      <LinkButton disabled={isBusy || !canModify} onClick={() => void unblock()}>
        Unblock
      </LinkButton>
      {!canModify && (
        <span className="text-label text-faint"> Only a member of its department can unblock it.</span>
      )}
    </>
  );
}

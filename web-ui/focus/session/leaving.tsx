import { useState } from "react";
import type { FocusSession } from "../../../common/records/focus-session.js";
import { formatElapsed } from "../../../common/time/clock.js";
import { unloggedEntriesMs } from "../../../common/time/entries.js";
import { MonoText } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Modal } from "../../kit/modal.js";
import { showToast } from "../../kit/toast-store.js";
import { useIsUnderWay } from "../../shell/under-way.js";
import { discardSession, saveSession } from "./session-actions.js";
import { holdsSomething } from "./unsaved-session.js";

/**
 * The way back to the list. A blank session leaves no trace; one that holds something and isn't saved needs a decision
 * first, which is `question`.
 */
export function useLeaving(session: FocusSession | null, running: boolean, onExit: () => void) {
  const [isAsked, setAsked] = useState(false);
  const leave = async () => {
    if (!session || session.saved || session.isTemplate || running) return onExit();
    try {
      if (await holdsSomething(session.id)) return setAsked(true);
    } catch (error) {
      showToast(errorSentence(error), "error");
      return;
    }
    if (await discardSession(session.id)) onExit();
  };
  const question = isAsked && session && (
    <UnsavedSessionDialog session={session} onClose={() => setAsked(false)} onExit={onExit} />
  );
  return { leave: () => void leave(), question };
}

interface UnsavedSessionDialogProps {
  session: FocusSession;
  onClose: () => void;
  onExit: () => void;
}

function UnsavedSessionDialog({ session, onClose, onExit }: UnsavedSessionDialogProps) {
  const { id, cardLink } = session;
  const isDiscarding = useIsUnderWay(`discard ${id}`);
  const isSaving = useIsUnderWay(`save ${id}`);
  const isBusy = isDiscarding || isSaving;
  const exitAfter = async (work: Promise<boolean>) => {
    if (await work) onExit();
  };
  return (
    <Modal
      open
      size="sm"
      title="Unsaved session"
      isBusy={isBusy}
      onClose={onClose}
      footer={
        <>
          <Button
            type="button"
            variant="ghost"
            disabled={isBusy}
            onClick={() => void exitAfter(discardSession(id))}
          >
            Discard
          </Button>
          <Button
            type="button"
            variant="primary"
            disabled={isBusy}
            onClick={() => void exitAfter(saveSession(id))}
          >
            Save & close
          </Button>
        </>
      }
    >
      <p className="text-muted">
        {cardLink ? (
          <TrackedText {...session} cardLink={cardLink} />
        ) : (
          "This session isn't saved. Save keeps its setup, injections, and notes for later; Discard deletes them " +
          "permanently. Close this dialog to keep working."
        )}
      </p>
    </Modal>
  );
}

type TrackedTextProps = Pick<FocusSession, "timeEntries" | "activeTimeEntryId"> & {
  cardLink: NonNullable<FocusSession["cardLink"]>;
};

function TrackedText({ cardLink, timeEntries, activeTimeEntryId }: TrackedTextProps) {
  const unlogged = unloggedEntriesMs(timeEntries, activeTimeEntryId);
  return (
    <>
      This session isn't saved and tracks card <CardName {...cardLink} />
      {unlogged > 0 && ` with ${formatElapsed(unlogged)} of unlogged time`}. Discard deletes the session's
      setup, injections, and notes permanently and abandons the card in its current column
      {unlogged > 0 && ", leaving that time unlogged"}. Save keeps everything — including the card link — for
      later. Close this dialog to keep working.
    </>
  );
}

export function CardName({ projectSlug, cardId }: { projectSlug: string; cardId: string }) {
  return (
    <MonoText className="text-ink">
      {projectSlug} / {cardId}
    </MonoText>
  );
}

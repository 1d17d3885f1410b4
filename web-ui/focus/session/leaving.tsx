import { useState } from "react";
import type { FocusSession } from "../../../common/records/focus-session.js";
import { formatElapsed } from "../../../common/time/clock.js";
import { unloggedTime } from "../../../common/time/entries.js";
import { MonoText } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Modal } from "../../kit/modal.js";
import { showToast } from "../../kit/toast-store.js";
import { refusalCode } from "../../shell/refusal.js";
import { useIsUnderWay } from "../../shell/under-way.js";
import type { WorkspaceSlot } from "../workspace/controller.js";
import { UnsavedFilesDialog } from "../workspace/unsaved-files-dialog.js";
import { discardSession, saveSession } from "./session-actions.js";
import { howToLeave } from "./unsaved-session.js";

/**
 * Returns `leave`, which goes back to the list of sessions and deletes a blank session. If there are unsaved files, or
 * the session isn't saved, the user has to decide first: `question` is the dialog for that.
 */
export function useLeaving(
  session: FocusSession | null,
  running: boolean,
  workspace: WorkspaceSlot,
  onExit: () => void,
) {
  const [unsavedPaths, setUnsavedPaths] = useState<readonly string[]>([]);
  const [isAsked, setAsked] = useState(false);
  const leave = () => {
    const paths = workspace.current?.dirtyPaths() ?? [];
    setUnsavedPaths(paths);
    if (paths.length === 0) void leaveFiles();
  };
  const leaveFiles = async () => {
    if (!session || session.saved || session.isTemplate || running) return onExit();
    try {
      const way = await howToLeave(session.id);
      if (way === "ask") setAsked(true);
      else if (way === "leave" || (await discardSession(session.id))) onExit();
    } catch (error) {
      if (refusalCode(error) === "NOT_FOUND") onExit();
      else showToast(errorSentence(error), "error");
    }
  };
  const goOn = () => {
    setUnsavedPaths([]);
    void leaveFiles();
  };
  const question =
    unsavedPaths.length > 0 ? (
      <UnsavedFilesDialog
        paths={unsavedPaths}
        onCancel={() => setUnsavedPaths([])}
        onDiscard={goOn}
        onSave={async () => {
          const isSaved = (await workspace.current?.saveAll()) ?? true;
          if (isSaved) goOn();
          else setUnsavedPaths(workspace.current?.dirtyPaths() ?? []);
          return isSaved;
        }}
      />
    ) : (
      isAsked &&
      session && <UnsavedSessionDialog session={session} onClose={() => setAsked(false)} onExit={onExit} />
    );
  return { leave, question };
}

interface UnsavedSessionDialogProps {
  session: FocusSession;
  onClose: () => void;
  onExit: () => void;
}

function UnsavedSessionDialog({ session, onClose, onExit }: UnsavedSessionDialogProps) {
  const { id, cardLink, timeEntries, activeTimeEntryId } = session;
  const unlogged = unloggedTime(timeEntries, activeTimeEntryId).ms;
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
            autoFocus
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
          <TrackedText cardLink={cardLink} unlogged={unlogged} />
        ) : (
          <>
            This session isn't saved. Save keeps its setup, saved prompts, and notes for later; Discard
            deletes them permanently{unlogged > 0 && `, with ${formatElapsed(unlogged)} of unlogged time`}.
            Close this dialog to keep working.
          </>
        )}
      </p>
    </Modal>
  );
}

interface TrackedTextProps {
  cardLink: NonNullable<FocusSession["cardLink"]>;
  /** The unlogged time in milliseconds. */
  unlogged: number;
}

function TrackedText({ cardLink, unlogged }: TrackedTextProps) {
  return (
    <>
      This session isn't saved and tracks card <CardName {...cardLink} />
      {unlogged > 0 && ` with ${formatElapsed(unlogged)} of unlogged time`}. Discard deletes the session's
      setup, saved prompts, and notes permanently and abandons the card in its current column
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

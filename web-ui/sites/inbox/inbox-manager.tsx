/*
 * Holds the state of the inbox and of the dialogs that can open over it. InboxContent reports what
 * the user wants to do with a thread, this component stores that thread, and the matching dialog
 * is rendered as long as it is stored. The inbox and the bulk run are read here instead of in the
 * content, so they outlive the content when the form for a new mail takes over the page. Whether
 * onClose is set decides between dialog and page.
 */
import { type ReactNode, useState } from "react";
import type { InboxThread } from "../../../common/mail/inbox.js";
import { Button } from "../../kit/button.js";
import { Icon } from "../../kit/icon.js";
import { Spinner } from "../../kit/loading.js";
import { Modal } from "../../kit/modal.js";
import { BeginButton, ScreenHeader } from "../../kit/screen-header.js";
import { EmailWorkflow } from "../../shell/mail/email-workflow.js";
import { AssignProjectDialog } from "./bulk/assign-project-dialog.js";
import { BulkDraftDialog } from "./bulk/bulk-draft-dialog.js";
import { ResultsDialog } from "./bulk/results-dialog.js";
import type { RunRow } from "./bulk/stored-run.js";
import { useBulkRun } from "./bulk/use-bulk-run.js";
import { ConvertDialog } from "./convert/convert-dialog.js";
import { InboxContent } from "./inbox-content.js";
import { refreshThreads } from "./list/thread-list.js";
import { ReplyWorkflow } from "./reply-workflow.js";
import { useInbox } from "./use-inbox.js";

export interface InboxManagerProps {
  /** Closes the inbox. If this is set, the inbox is a dialog instead of a page. */
  onClose?: () => void;
  /**
   * Passed on to the results of a bulk run and to the dialog that creates a card.
   */
  onOpenCard?: (slug: string, cardId: string) => void;
  /** Called instead of opening the inbox's own form for new mails. */
  onCompose?: () => void;
}

/** Shows the user's own Gmail inbox, sorted by project. */
export function InboxManager({ onClose, onOpenCard, onCompose }: InboxManagerProps) {
  const inbox = useInbox();
  const bulk = useBulkRun();
  const [isComposing, setComposing] = useState(false);
  const [hasComposed, setComposed] = useState(false);
  // For this and the next three, null means that the dialog is closed. They keep the thread or row
  // from the moment of the click, so a dialog doesn't change its subject when another thread is
  // opened in the list.
  const [answered, setAnswered] = useState<InboxThread | null>(null);
  const [converted, setConverted] = useState<InboxThread | null>(null);
  // A copy of the targets' reference at the click, so a later change of the selection doesn't
  // affect the threads offered for drafting.
  const [toDraft, setToDraft] = useState<readonly InboxThread[] | null>(null);
  const [assigned, setAssigned] = useState<RunRow | null>(null);

  // Both belong together: autofocus works only when the button is mounted, so hasComposed must
  // already be true when the page shows the inbox again.
  const closeNewMail = () => {
    setComposing(false);
    setComposed(true);
  };
  // Has to come after all hooks, because React needs them in the same order on each render. As a
  // dialog, the inbox stays and the form is rendered along with it further down. With onCompose
  // set, isComposing stays false and neither form appears.
  if (isComposing && !onClose) {
    return <EmailWorkflow asPage onClose={closeNewMail} onSaved={() => void refreshThreads()} />;
  }
  // Shared by both frames: the dialog shows them in its footer, the page in its header. The button
  // for the results appears only while there is a run whose results are closed, so they can be
  // opened again during or after the run.
  const controls = (
    <>
      {bulk.run && !bulk.areResultsOpen && (
        <Button type="button" size="sm" variant="ghost" onClick={bulk.openResults}>
          {bulk.isRunning ? <Spinner /> : <Icon name="sparkles" />}
          Draft run results
        </Button>
      )}
      <BeginButton
        data-help="inbox#actions"
        // On a page, the form for new mails replaced the inbox, so the focus must be set again.
        autoFocus={hasComposed}
        onClick={onCompose ?? (() => setComposing(true))}
      >
        <Icon name="envelope" />
        Compose
      </BeginButton>
    </>
  );
  return (
    <Frame controls={controls} onClose={onClose}>
      <InboxContent
        inbox={inbox}
        isRunning={bulk.isRunning}
        onDraftReplies={() => setToDraft(inbox.targets)}
        onReply={setAnswered}
        onCreateCard={setConverted}
        onAssign={setAssigned}
      />
      {isComposing && <EmailWorkflow onClose={closeNewMail} onSaved={() => void refreshThreads()} />}
      {answered && <ReplyWorkflow thread={answered} onClose={() => setAnswered(null)} />}
      {toDraft && (
        <BulkDraftDialog
          threads={toDraft}
          onClose={() => setToDraft(null)}
          onStarted={(run) => {
            // The run is handed over before the dialog closes. The selection is cleared only here,
            // so cancelling the dialog keeps the ticked threads.
            bulk.begin(run);
            setToDraft(null);
            inbox.unselect();
          }}
        />
      )}
      {bulk.areResultsOpen && (
        <ResultsDialog bulk={bulk} threads={inbox.threads} onOpenCard={onOpenCard} onAssign={setAssigned} />
      )}
      {assigned && <AssignProjectDialog row={assigned} onClose={() => setAssigned(null)} />}
      {converted && (
        <ConvertDialog
          thread={converted}
          onClose={() => setConverted(null)}
          onReply={() => setAnswered(converted)}
          onOpenCard={onOpenCard}
        />
      )}
    </Frame>
  );
}

interface FrameProps {
  controls: ReactNode;
  /**
   * Required but possibly undefined, so that a caller can't forget to pass it on and get a page by
   * mistake.
   */
  onClose: (() => void) | undefined;
  children: ReactNode;
}

/**
 * The dialog gives its content a fixed share of the window's height, as the columns inside stretch
 * to fill their parent. On a page, the surrounding flex layout provides that height.
 */
function Frame({ controls, onClose, children }: FrameProps) {
  if (onClose) {
    return (
      <Modal open size="xl" title="Inbox" onClose={onClose} footer={controls}>
        <div className="flex h-[60vh] flex-col">{children}</div>
      </Modal>
    );
  }
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <ScreenHeader
        title="Inbox"
        dataHelp="inbox"
        action={<div className="flex flex-wrap items-center gap-2">{controls}</div>}
      />
      {children}
    </div>
  );
}

import { useEffect, useRef, useState } from "react";
import { truncateText } from "../../../common/truncate-text.js";
import { showToast, subscribeToasts, type ToastAction } from "../../kit/toast-store.js";
import type { NewTaskInitialValues } from "../../shell/cards/types.js";
import { askInDialog } from "../../shell/page-dialogs.js";
import { AddCardButton } from "./add-card-button.js";
import type { CardDestination } from "./card-input.js";
import { keepTask, takeUnsavedTasks } from "./kept-tasks.js";
import { cancelTask, isDiscarded } from "./submit-task.js";
import { TaskDraft } from "./task-draft.js";
import { TaskModal } from "./task-modal.js";
import { useIsMultiRepo } from "./use-task-data.js";

const MOST_OF_NAME = 60;

export interface NewTaskDialogProps {
  slug: string;
  /** The column of the new card. */
  columnId: string;
  /** Whether the dialog is always open and has no button that opens it. `onClose` must then remove this component. */
  alwaysOpen?: boolean;
  /**
   * Whether the dialog is open from the start. A column needs this, because it loads the dialog only when its button is
   * first pressed.
   */
  startsOpen?: boolean;
  onClose?: () => void;
  initialValues?: NewTaskInitialValues;
  /** An earlier draft to continue. */
  draft?: TaskDraft;
}

/** The form for a new card. Another project gets a new form, because what the user enters belongs to one project. */
export function NewTaskDialog(props: NewTaskDialogProps) {
  return <ProjectTaskDialog key={props.slug} {...props} />;
}

function ProjectTaskDialog(props: NewTaskDialogProps) {
  const { slug, columnId, alwaysOpen = false, startsOpen = false, initialValues, onClose } = props;
  const [draft, setDraft] = useState(() => props.draft ?? new TaskDraft(initialValues));
  const [isOpen, setOpen] = useState(alwaysOpen || startsOpen);
  const button = useRef<HTMLButtonElement>(null);
  const isMultiRepo = useIsMultiRepo(slug);
  useEffect(() => {
    const destination = { slug, columnId };
    const forget = keepTask(destination, draft);
    // Offer to restore the task here, because this also runs when the whole board is removed, for example because the
    // user follows a notice to another card.
    return () => void offerRestore(draft, destination).finally(forget);
  }, [draft, slug, columnId]);

  const close = () => {
    // Focus the button here. The dialog returns the focus to the element that had it before, and the button may not
    // have existed then.
    button.current?.focus({ preventScroll: true });
    setOpen(false);
    onClose?.();
  };
  return (
    <>
      {!alwaysOpen && <AddCardButton ref={button} onClick={() => setOpen(true)} />}
      {isOpen && (
        <TaskModal
          draft={draft}
          destination={{ slug, columnId }}
          isMultiRepo={isMultiRepo}
          onClose={close}
          onCancel={() => {
            setDraft(cancelTask(draft));
            close();
          }}
        />
      )}
    </>
  );
}

/** Offers to restore a discarded task, because Escape is quickly pressed and a prompt can be an hour's work. */
async function offerRestore(draft: TaskDraft, destination: CardDestination): Promise<void> {
  if (!(await isDiscarded(draft))) return;
  const { isGivenUp, form } = draft;
  const bringBack = () => {
    draft.isGivenUp = false;
    return askInDialog<void>((close) => (
      <NewTaskDialog alwaysOpen {...destination} draft={draft} onClose={close} />
    ));
  };
  const action = { label: isGivenUp ? "Bring it back" : "Go on writing", run: () => void bringBack() };
  keepTask(destination, draft, () => isOffered(action));
  // The notice names the task, because several such notices may be open.
  const name = truncateText(form.title.trim() || form.prompt, MOST_OF_NAME);
  const said = isGivenUp ? "Task discarded" : "Not created yet";
  showToast(name ? `${said}: “${name}”` : `${said}.`, "info", { sticky: true, actions: [action] });
}

/** Whether the notice with this action is still there, so that the user can still choose the action. */
function isOffered(action: ToastAction): boolean {
  let isShown = false;
  subscribeToasts((toasts) => {
    isShown = toasts.some(({ actions }) => actions?.includes(action));
  })();
  return isShown;
}

/**
 * Offers to restore the tasks that the user was writing when the app's page was last closed or reloaded. Also offers
 * those again that the user could still restore at that time.
 */
export function offerUnsavedTasks(slug: string): void {
  for (const { place: destination, form, isGivenUp } of takeUnsavedTasks(slug)) {
    const draft = new TaskDraft();
    draft.replace(form);
    draft.isGivenUp = isGivenUp;
    void offerRestore(draft, destination);
  }
}

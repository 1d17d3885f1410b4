import { useEffect, useRef, useState } from "react";
import { truncateText } from "../../../common/truncate-text.js";
import { showToast, subscribeToasts, type ToastAction } from "../../kit/toast-store.js";
import type { NewTaskInitialValues } from "../../shell/cards/types.js";
import { askInDialog } from "../../shell/page-dialogs.js";
import { AddCardButton } from "./add-card-button.js";
import type { CardPlace } from "./card-input.js";
import { keepTask, takeLeftTasks } from "./kept-tasks.js";
import { cancelTask, isDiscarded } from "./submit-task.js";
import { TaskDraft } from "./task-draft.js";
import { TaskModal } from "./task-modal.js";
import { useIsMultiRepo } from "./use-task-data.js";

const MOST_OF_NAME = 60;

export interface NewTaskDialogProps {
  slug: string;
  /** Where the new card goes. */
  columnId: string;
  /** Without the button that opens it; `onClose` takes it away. */
  alwaysOpen?: boolean;
  /** Open at first: a column fetches the form when its button is pressed for the first time. */
  startsOpen?: boolean;
  onClose?: () => void;
  initialValues?: NewTaskInitialValues;
  /** One that was begun before, to go on with. */
  draft?: TaskDraft;
}

/** The form for a new card. What is typed and chosen in it belongs to one project. */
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
    const place = { slug, columnId };
    const forget = keepTask(place, draft);
    // Also when the whole board goes, with whoever follows a notice to another card.
    return () => void offerBack(draft, place).finally(forget);
  }, [draft, slug, columnId]);

  const close = () => {
    // The button may have come after the press that opened the form.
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
          place={{ slug, columnId }}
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

/** One Escape is soon pressed, and a prompt can be an hour's work. */
async function offerBack(draft: TaskDraft, place: CardPlace): Promise<void> {
  if (!(await isDiscarded(draft))) return;
  const { isGivenUp, form } = draft;
  const bringBack = () => {
    draft.isGivenUp = false;
    return askInDialog<void>((close) => (
      <NewTaskDialog alwaysOpen {...place} draft={draft} onClose={close} />
    ));
  };
  const action = { label: isGivenUp ? "Bring it back" : "Go on writing", run: () => void bringBack() };
  keepTask(place, draft, () => isOffered(action));
  // Several may wait here, each with a text of its own.
  const name = truncateText(form.title.trim() || form.prompt, MOST_OF_NAME);
  const said = isGivenUp ? "Task discarded" : "Not created yet";
  showToast(name ? `${said}: “${name}”` : `${said}.`, "info", { sticky: true, actions: [action] });
}

/** A notice that the user has removed, or followed, offers nothing any more. */
function isOffered(action: ToastAction): boolean {
  let isShown = false;
  subscribeToasts((toasts) => {
    isShown = toasts.some(({ actions }) => actions?.includes(action));
  })();
  return isShown;
}

/** What was being written when the page went, and what was offered there. */
export function offerLeftTasks(slug: string): void {
  for (const { place, form, isGivenUp } of takeLeftTasks(slug)) {
    const draft = new TaskDraft();
    draft.replace(form);
    draft.isGivenUp = isGivenUp;
    void offerBack(draft, place);
  }
}

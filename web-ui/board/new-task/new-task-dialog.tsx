import { useEffect, useRef, useState } from "react";
import type { NewTaskInitialValues } from "../../shell/cards/types.js";
import { AddCardButton } from "./add-card-button.js";
import { cancelTask } from "./submit-task.js";
import { TaskDraft } from "./task-draft.js";
import { TaskModal } from "./task-modal.js";
import { useIsMultiRepo } from "./use-task-data.js";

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
}

/** The form for a new card. What is typed and chosen in it belongs to one project. */
export function NewTaskDialog(props: NewTaskDialogProps) {
  return <ProjectTaskDialog key={props.slug} {...props} />;
}

function ProjectTaskDialog(props: NewTaskDialogProps) {
  const { slug, columnId, alwaysOpen = false, startsOpen = false, initialValues, onClose } = props;
  const [draft] = useState(() => new TaskDraft(initialValues));
  const [isOpen, setOpen] = useState(alwaysOpen || startsOpen);
  const button = useRef<HTMLButtonElement>(null);
  const isMultiRepo = useIsMultiRepo(slug);
  useEffect(() => () => draft.releasePreviews(), [draft]);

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
            cancelTask(draft);
            close();
          }}
        />
      )}
    </>
  );
}

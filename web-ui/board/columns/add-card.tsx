import { type ComponentType, useState } from "react";
import { errorSentence } from "../../kit/error-sentence.js";
import { showToast } from "../../kit/toast-store.js";
import { ScreenBoundary } from "../../shell/on-demand.js";
import { useBoard } from "../board-context.js";
import { AddCardButton } from "../new-task/add-card-button.js";
import type { NewTaskDialogProps } from "../new-task/new-task-dialog.js";

/**
 * Shows the button that opens the form for a new card, and loads the form when it is first pressed. From then on, the
 * form shows the button itself and keeps what the user has entered.
 */
export function AddCard({ columnId }: { columnId: string }) {
  const { slug } = useBoard();
  const [Form, setForm] = useState<ComponentType<NewTaskDialogProps>>();
  if (Form) {
    return (
      <ScreenBoundary>
        <Form startsOpen slug={slug} columnId={columnId} />
      </ScreenBoundary>
    );
  }
  const open = () =>
    void import("../new-task/new-task-dialog.js").then(
      ({ NewTaskDialog }) => setForm(() => NewTaskDialog),
      (error: unknown) => showToast(errorSentence(error), "error"),
    );
  return <AddCardButton onClick={open} />;
}

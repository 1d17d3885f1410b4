/*
 * Asks the user to confirm or cancel one action, in a small modal that is open for as long as it
 * is rendered. It keeps no state, so the parent must stop rendering it once either callback has
 * run. Closing the modal in another way counts as cancelling.
 */
import type { ReactNode } from "react";
import { Button } from "./button.js";
import { Modal } from "./modal.js";

export interface ConfirmDialogProps {
  title: ReactNode;
  /**
   * Line breaks in a text are kept.
   */
  message: ReactNode;
  confirmLabel: string;
  cancelLabel?: string;
  /** Whether the button that confirms is red. Defaults to true here, but to false in `confirmDialog`. */
  danger?: boolean;
  onConfirm: () => void;
  onCancel: () => void;
}

export function ConfirmDialog(props: ConfirmDialogProps) {
  // `danger` also makes the confirming button grave, because `Button` derives that from the
  // variant.
  const { title, message, confirmLabel, cancelLabel = "Cancel", danger = true } = props;
  return (
    <Modal
      open
      size="sm"
      title={title}
      onClose={props.onCancel}
      footer={
        <>
          <Button type="button" variant="ghost" size="sm" onClick={props.onCancel}>
            {cancelLabel}
          </Button>
          <Button type="button" variant={danger ? "danger" : "primary"} size="sm" onClick={props.onConfirm}>
            {confirmLabel}
          </Button>
        </>
      }
    >
      <p dir="ltr" className="whitespace-pre-line text-muted wrap-anywhere">
        {message}
      </p>
    </Modal>
  );
}

import type { ReactNode } from "react";
import { Button } from "../kit/button.js";

interface CloseFooterProps extends Pick<DialogFooterProps, "note" | "children"> {
  onClose: () => void;
}

interface DialogFooterProps {
  /** Takes the place of `onCancel`. */
  onBack?: (() => void) | undefined;
  onCancel?: (() => void) | undefined;
  backLabel?: string;
  cancelLabel?: string;
  /** What came of its buttons. Here it is in sight however long the dialog's text is. */
  note?: ReactNode;
  children?: ReactNode;
}

/** Under what is only to be read, with what can be done with it. */
export function CloseFooter({ onClose, note, children }: CloseFooterProps) {
  return (
    <DialogFooter note={note}>
      {children}
      <Button type="button" variant="primary" onClick={onClose}>
        Close
      </Button>
    </DialogFooter>
  );
}

/** The way out of a workflow's dialog on the left, and what it does on the right. */
export function DialogFooter(props: DialogFooterProps) {
  const { onBack, onCancel, backLabel = "Back", cancelLabel = "Cancel", note, children } = props;
  const leave = onBack ?? onCancel;
  return (
    <div className="flex w-full flex-wrap items-center gap-2">
      {note !== undefined && (
        <p role="status" className="w-full text-label text-muted empty:hidden">
          {note}
        </p>
      )}
      {leave && (
        <Button type="button" variant="ghost" className="-ms-3.5" onClick={leave}>
          {onBack ? backLabel : cancelLabel}
        </Button>
      )}
      <div className="ms-auto flex flex-wrap items-center justify-end gap-2">{children}</div>
    </div>
  );
}

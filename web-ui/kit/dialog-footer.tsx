import type { ReactNode } from "react";
import { Button } from "./button.js";

export interface DialogFooterProps {
  /** If given, the footer has a "Back" button instead of "Cancel". */
  onBack?: (() => void) | undefined;
  onCancel?: (() => void) | undefined;
  backLabel?: string;
  cancelLabel?: string;
  /** What happened after a button was pressed. It is in the footer, so that it stays visible in a long dialog. */
  note?: ReactNode;
  /** The dialog's other buttons. The next step comes last, and is the only one with a colour. */
  children?: ReactNode;
}

/** For a dialog's `footer`. The button that leaves the dialog is always plain and to the left of the others. */
export function DialogFooter(props: DialogFooterProps) {
  const { onBack, onCancel, backLabel = "Back", cancelLabel = "Cancel", note, children } = props;
  const leave = onBack ?? onCancel;
  return (
    <>
      {note !== undefined && (
        <p role="status" className="w-full text-label text-muted empty:hidden">
          {note}
        </p>
      )}
      {leave && (
        <Button type="button" variant="ghost" data-way-back={onBack && ""} onClick={leave}>
          {onBack ? backLabel : cancelLabel}
        </Button>
      )}
      {children}
    </>
  );
}

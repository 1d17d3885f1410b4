import type { ReactNode } from "react";
import { Button } from "./button.js";

export interface DialogFooterProps {
  /** Takes the place of `onCancel`. */
  onBack?: (() => void) | undefined;
  onCancel?: (() => void) | undefined;
  backLabel?: string;
  cancelLabel?: string;
  /** What came of its buttons. Here it is in sight however long the dialog's text is. */
  note?: ReactNode;
  /** What can be done, the next step last. It alone has the colour. */
  children?: ReactNode;
}

/** For a dialog's `footer`: the way out is always quiet, and stands at the left of what can be done. */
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

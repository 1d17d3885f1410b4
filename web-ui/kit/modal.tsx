import { type ReactNode, useEffect, useId, useLayoutEffect, useRef } from "react";
import { createPortal } from "react-dom";
import { Button } from "./button.js";
import { classNames } from "./class-names.js";
import { FieldContext } from "./field-control.js";
import { holdTab, tabStops } from "./hold-tab.js";
import { Icon } from "./icon.js";
import { useKeptFocus } from "./kept-focus.js";
import { topmostModal, useLayer } from "./layer.js";

export type ModalSize = "sm" | "md" | "lg" | "xl" | "reading";

const sizeClasses: Record<ModalSize, string> = {
  sm: "max-w-[28rem]",
  md: "max-w-[32rem]",
  lg: "max-w-[42rem]",
  /** With only one column, the dialog is narrower. */
  xl: "max-w-[72rem] has-data-one-column:max-w-[42rem]",
  reading: "max-w-[min(72rem,92vw)]",
};

export interface ModalProps {
  open: boolean;
  /** Called when the user closes the dialog, for example with Escape or the close button. */
  onClose: () => void;
  /** Whether a press beside the dialog closes it too. */
  closesBeside?: boolean;
  /** Whether the dialog's work is still running. The user can't close it then. */
  isBusy?: boolean;
  title?: ReactNode;
  /** The dialog's accessible name, if it has a header of its own instead of the title. */
  label?: string;
  size?: ModalSize;
  children: ReactNode;
  footer?: ReactNode;
  className?: string;
}

export function Modal({ open, ...rest }: ModalProps) {
  return open ? <OpenModal {...rest} /> : null;
}

function OpenModal(props: Omit<ModalProps, "open">) {
  const { closesBeside, isBusy, title, label, size = "md", children, footer, className } = props;
  const scrim = useRef<HTMLDivElement>(null);
  const dialog = useRef<HTMLDivElement>(null);
  const body = useRef<HTMLDivElement>(null);
  const titleId = useId();
  const close = () => {
    if (!isBusy) props.onClose();
  };
  useLayer({
    isOpen: true,
    element: dialog,
    onEscape: close,
    // Notices are also outside of the dialog, but a press on them must not close it.
    onPressOutside: (target) => closesBeside && target === scrim.current && close(),
  });

  useKeptFocus(dialog);

  useLayoutEffect(() => {
    // Focus the dialog, unless a field in it has already taken the focus.
    const element = dialog.current;
    if (!element?.contains(document.activeElement)) element?.focus({ preventScroll: true });
  }, []);

  // Let the user focus a long text without controls, otherwise they couldn't scroll it by keyboard.
  useLayoutEffect(() => {
    const element = body.current;
    if (!element) return;
    const isStop = element.scrollHeight > element.clientHeight && tabStops(element).length === 0;
    if (isStop) element.tabIndex = 0;
    else element.removeAttribute("tabindex");
  });

  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (dialog.current && topmostModal() === dialog.current) holdTab(event, dialog.current);
    };
    document.addEventListener("keydown", onKeyDown);
    return () => document.removeEventListener("keydown", onKeyDown);
  }, []);

  return createPortal(
    <FieldContext value={null}>
      <div
        ref={scrim}
        className="fixed inset-0 z-dialog flex animate-appear items-center justify-center bg-scrim p-4 backdrop-blur-[2px]"
      >
        <div
          ref={dialog}
          role="dialog"
          aria-modal="true"
          aria-labelledby={title ? titleId : undefined}
          aria-label={label}
          tabIndex={-1}
          className={classNames(
            "flex max-h-[85vh] w-full flex-col overflow-hidden rounded-card border border-hairline-strong bg-surface-1 text-body text-ink shadow-float",
            sizeClasses[size],
            className,
          )}
        >
          {title && (
            <header className="flex shrink-0 items-center justify-between gap-4 pt-4 pr-3 pl-5">
              <h2 id={titleId} className="min-w-0 text-title wrap-anywhere">
                {title}
              </h2>
              <Button
                variant="icon"
                type="button"
                aria-label="Close"
                title="Close"
                disabled={isBusy}
                onClick={close}
              >
                <Icon name="close" />
              </Button>
            </header>
          )}
          <div
            ref={body}
            className={classNames(
              "focus-inset scroll-edges min-h-0 flex-1 overflow-y-auto px-5 pt-4",
              footer ? "pb-2" : "pb-4",
            )}
          >
            {children}
          </div>
          {footer && (
            <footer className="flex shrink-0 flex-wrap items-center justify-end gap-2 px-5 pt-2.5 pb-4">
              {footer}
            </footer>
          )}
        </div>
      </div>
    </FieldContext>,
    document.body,
  );
}

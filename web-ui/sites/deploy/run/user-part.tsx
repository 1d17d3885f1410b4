import { type ReactNode, useEffect, useRef } from "react";

const MARK = "data-persons-part";

/**
 * Contains what the user has to do for a run. Scrolls into view when it appears, unless the user is busy elsewhere in
 * the dialog.
 */
export function UserPart({ children }: { children: ReactNode }) {
  const part = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const focused = document.activeElement;
    // The user isn't busy elsewhere if nothing has the focus, or only the dialog itself or a disabled element, such as
    // the button that they have just pressed.
    if (focused?.matches("body, :disabled, [aria-disabled=true], [role=dialog]")) focusPart(part.current);
  }, []);
  return (
    <div ref={part} {...{ [MARK]: "" }} className="flex flex-col gap-3">
      {children}
    </div>
  );
}

/** Moves the focus to what the run is waiting for. */
export function focusUserPart(dialog: Element | null): void {
  focusPart(dialog?.querySelector(`[${MARK}]`));
}

/** Moves the focus to the first field. If there is none, moves it to the last button, which completes the step. */
function focusPart(part: Element | null | undefined): void {
  if (!part) return;
  part.scrollIntoView({ block: "nearest" });
  const button = [...part.querySelectorAll("button")].at(-1);
  (part.querySelector<HTMLElement>("input, textarea, select") ?? button)?.focus();
}

import { type RefObject, useLayoutEffect } from "react";

/**
 * Closes a control's list or dialog when the control gets disabled. Locking a form disables its controls, but not what
 * they have opened elsewhere in the page, where the user could still change the value.
 */
export function useClosedWhenDisabled(
  control: RefObject<HTMLElement | null>,
  isOpen: boolean,
  close: () => void,
): void {
  // Runs after each render, because a control isn't notified when a fieldset around it gets disabled.
  useLayoutEffect(() => {
    if (isOpen && control.current?.matches(":disabled")) close();
  });
}

import { type RefObject, useLayoutEffect } from "react";

/**
 * What a control opened lies elsewhere in the page: a form that is locked meanwhile disables the control, and not the
 * list or dialog that would change its value.
 */
export function useClosedWhenDisabled(
  control: RefObject<HTMLElement | null>,
  isOpen: boolean,
  close: () => void,
): void {
  // After each drawing: nothing tells a control that a fieldset around it was disabled.
  useLayoutEffect(() => {
    if (isOpen && control.current?.matches(":disabled")) close();
  });
}

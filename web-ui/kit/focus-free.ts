/**
 * Whether no control has the focus. The focus is then nowhere, or on the screen as a whole, which gets it when it
 * opens.
 */
export function isFocusFree(): boolean {
  const { activeElement } = document;
  return !activeElement || activeElement === document.body || activeElement.matches("main");
}

/** Moves the focus to the screen, so that the next Tab continues there and not at the top of the page. */
export function focusMain(): void {
  document.querySelector("main")?.focus({ preventScroll: true });
}

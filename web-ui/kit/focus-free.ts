/** Whether no control has the focus. The screen as a whole may have it, because it gets the focus when it opens. */
export function isFocusFree(): boolean {
  const { activeElement } = document;
  return !activeElement || activeElement === document.body || activeElement.matches("main");
}

/** Moves the focus to the screen, so that the next Tab continues there and not at the top of the page. */
export function focusMain(): void {
  document.querySelector("main")?.focus({ preventScroll: true });
}

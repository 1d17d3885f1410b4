/** Whether nobody is at any control: the focus is nowhere, or on the screen as a whole, which gets it when it shows. */
export function isFocusFree(): boolean {
  const { activeElement } = document;
  return !activeElement || activeElement === document.body || activeElement.matches("main");
}

/** Leads the keyboard to the screen, past whatever stands before it. */
export function focusMain(): void {
  document.querySelector("main")?.focus({ preventScroll: true });
}

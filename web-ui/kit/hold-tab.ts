const TABBABLE =
  'a[href], button, input, select, textarea, summary, iframe, [contenteditable="true"], [tabindex]';

/**
 * Keeps Tab inside a dialog: from its last element on to the first and back. Between them, and in a list that
 * lies over the dialog, the browser moves the focus as ever.
 */
export function holdTab(event: KeyboardEvent, dialog: HTMLElement): void {
  if (event.key !== "Tab" || event.defaultPrevented) return;
  const focused = document.activeElement;
  const isLost = !focused || focused === document.body;
  if (!isLost && !dialog.contains(focused)) return;

  const stops = tabStops(dialog);
  const boundary = event.shiftKey ? stops[0] : stops.at(-1);
  const isAtEnd =
    isLost || (focused === dialog ? event.shiftKey : isAtBoundary(focused, boundary, event.shiftKey));
  if (!isAtEnd) return;
  event.preventDefault();
  (event.shiftKey ? stops.at(-1) : stops[0])?.focus();
}

/** What Tab stops at, in order. The dialog itself is never among them. */
export function tabStops(dialog: HTMLElement): HTMLElement[] {
  const found = [...dialog.querySelectorAll<HTMLElement>(TABBABLE)];
  return found.filter(
    (element) =>
      element.tabIndex >= 0 &&
      !element.matches(":disabled") &&
      element.checkVisibility({ visibilityProperty: true }) &&
      isRadioStop(element, found),
  );
}

/** Of a radio group only the checked one is a stop; of one where nothing is checked, the first. */
function isRadioStop(element: HTMLElement, all: HTMLElement[]): boolean {
  if (!isRadio(element) || element.checked) return true;
  const group = all.filter((other) => isSameGroup(element, other));
  return group[0] === element && !group.some((other) => isRadio(other) && other.checked);
}

function isAtBoundary(focused: Element, boundary: HTMLElement | undefined, isBackwards: boolean): boolean {
  if (!boundary || focused === boundary || isSameGroup(focused, boundary)) return true;
  // An element that only a script can focus may lie beyond the last stop, from where Tab would leave the dialog.
  const beyond = isBackwards ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
  return (boundary.compareDocumentPosition(focused) & beyond) !== 0 && !boundary.contains(focused);
}

function isRadio(element: Element): element is HTMLInputElement {
  return element instanceof HTMLInputElement && element.type === "radio";
}

function isSameGroup(one: Element, other: Element): boolean {
  return (
    isRadio(one) && isRadio(other) && one.name !== "" && one.name === other.name && one.form === other.form
  );
}

const TABBABLE =
  'a[href], button, input, select, textarea, summary, iframe, [contenteditable="true"], [tabindex]';

/**
 * Keeps Tab inside a dialog: it goes from the last element to the first, and back. Everywhere else, and in a list above
 * the dialog, the browser moves the focus as usual.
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

/** Returns the elements that Tab stops at, in order, without the dialog itself. */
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

/** In a radio group, Tab stops only at the checked button, or at the first one if none is checked. */
function isRadioStop(element: HTMLElement, all: HTMLElement[]): boolean {
  if (!isRadio(element) || element.checked) return true;
  const group = all.filter((other) => isSameGroup(element, other));
  return group[0] === element && !group.some((other) => isRadio(other) && other.checked);
}

function isAtBoundary(focused: Element, boundary: HTMLElement | undefined, isBackwards: boolean): boolean {
  if (!boundary || focused === boundary || isSameGroup(focused, boundary)) return true;
  // A script may have moved the focus beyond the last element that Tab stops at. From there, Tab would leave the
  // dialog.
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

/** What browsers give for a key that belongs to an input method. */
const COMPOSITION_KEY_CODE = 229;

/** Evens out what browsers do in ways of their own, so that no field and no button has to know of it. */
export function evenOutBrowsers(): void {
  addEventListener("keydown", keepFromField, true);
  if (navigator.vendor.startsWith("Apple")) addEventListener("mousedown", focusPressed);
}

/**
 * Enter takes over a word of an input method, and Escape gives it up. A field that heard of it would send or save half a
 * text. Safari ends the word before it tells of the key. Terminals have an eye on it themselves.
 */
function keepFromField(event: KeyboardEvent): void {
  const { key, keyCode, isComposing, target } = event;
  const isWord = isComposing || keyCode === COMPOSITION_KEY_CODE;
  if (!isWord || (key !== "Enter" && key !== "Escape") || !(target instanceof Element)) return;
  if (target.matches("input, textarea:not(.xterm-helper-textarea)")) event.stopImmediatePropagation();
}

/** In Safari on a Mac a pressed button gets no focus, and the field beside it would take the press for leaving it. */
function focusPressed(event: MouseEvent): void {
  const button = event.target instanceof Element && event.target.closest<HTMLElement>("button:enabled");
  if (!button || event.button !== 0 || event.defaultPrevented) return;
  // Else the browser takes it away again.
  event.preventDefault();
  button.focus({ preventScroll: true });
}

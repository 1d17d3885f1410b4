/** The key code that browsers report for a key that an input method handles. */
const COMPOSITION_KEY_CODE = 229;

/** Evens out differences between browsers, so that fields and buttons don't have to handle them. */
export function fixBrowserDifferences(): void {
  addEventListener("keydown", hideCompositionKey, true);
  if (navigator.vendor.startsWith("Apple")) addEventListener("mousedown", focusPressed);
}

/**
 * Hides Enter and Escape from a field while the user composes a word with an input method, where these keys accept or
 * cancel the word. Otherwise the field would send or save an unfinished text. The key code is needed for Safari, which
 * ends the word before it reports the key. Terminals handle these keys themselves.
 */
function hideCompositionKey(event: KeyboardEvent): void {
  const { key, keyCode, isComposing, target } = event;
  const isWord = isComposing || keyCode === COMPOSITION_KEY_CODE;
  if (!isWord || (key !== "Enter" && key !== "Escape") || !(target instanceof Element)) return;
  if (target.matches("input, textarea:not(.xterm-helper-textarea)")) event.stopImmediatePropagation();
}

/**
 * Focuses a clicked button, because Safari doesn't. Otherwise the field that had the focus would only lose it, as if
 * the user had left the form.
 */
function focusPressed(event: MouseEvent): void {
  const button = event.target instanceof Element && event.target.closest<HTMLElement>("button:enabled");
  if (!button || event.button !== 0 || event.defaultPrevented) return;
  // Otherwise the browser takes the focus away again.
  event.preventDefault();
  button.focus({ preventScroll: true });
}

import { flushSync } from "react-dom";
import { isFocusFree } from "../../kit/focus-free.js";

/**
 * Runs a change that replaces the clicked button with another one, for example when a panel is collapsed. Moves the
 * focus to the new button, otherwise the next Tab would start at the top of the page.
 */
export function followFocus(change: () => void, successor: string): void {
  flushSync(change);
  // Also check whether the focused element is visible, because a hidden button keeps the focus until the next frame.
  const isLost = isFocusFree() || !document.activeElement?.checkVisibility();
  if (isLost) document.querySelector<HTMLElement>(successor)?.focus({ preventScroll: true });
}

import { flushSync } from "react-dom";
import { isFocusFree } from "../../kit/focus-free.js";

/**
 * For a button that another one takes the place of once it is pressed, as when a panel is folded away: the focus goes
 * along to that one, or the next Tab would begin at the top of the page.
 */
export function followFocus(change: () => void, successor: string): void {
  flushSync(change);
  // One that is only hidden has it until the next drawing.
  const isLost = isFocusFree() || !document.activeElement?.checkVisibility();
  if (isLost) document.querySelector<HTMLElement>(successor)?.focus({ preventScroll: true });
}

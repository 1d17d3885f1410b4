import { tabStops } from "../../kit/hold-tab.js";

/**
 * When the user presses Tab, moves the focus between the tour's card and the highlighted element, because they are far
 * apart in the page and nothing else can be used during the tour. Dialogs and lists that the element opens handle Tab
 * themselves.
 */
export function walkTour(event: KeyboardEvent, card: HTMLElement | null, lit: HTMLElement | null): void {
  if (event.key !== "Tab" || event.defaultPrevented || !card || !lit?.parentElement) return;
  const litStops = tabStops(lit.parentElement).filter((stop) => lit.contains(stop));
  const stops = [...tabStops(card), ...litStops];
  const focused = document.activeElement;
  const isLost = !focused || focused === document.body;
  const at = focused instanceof HTMLElement ? stops.indexOf(focused) : -1;
  if (at === -1 && !isLost) return;
  event.preventDefault();
  const next = event.shiftKey ? Math.max(at, 0) - 1 : (at + 1) % stops.length;
  stops.at(next)?.focus();
}

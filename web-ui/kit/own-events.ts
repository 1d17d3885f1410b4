import type { SyntheticEvent } from "react";

/**
 * Returns a handler that ignores events from dialogs that the component has opened. React passes these events on to the
 * component, although the dialog is elsewhere in the page, so a click in a confirmation would open the card behind it.
 * Wrap the handlers of everything that is clickable as a whole, such as a card.
 */
export function ownEvent<E extends SyntheticEvent>(handler: ((event: E) => void) | undefined) {
  if (!handler) return undefined;
  return (event: E) => {
    if (event.target instanceof Node && event.currentTarget.contains(event.target)) handler(event);
  };
}

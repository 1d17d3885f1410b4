import type { SyntheticEvent } from "react";

/**
 * Ignores events from dialogs that a component has opened. React passes these events on to the component, although the
 * dialog is elsewhere in the page. So a click in a question would open the card behind it. Wrap the handlers of
 * everything that is clickable as a whole.
 */
export function ownEvent<E extends SyntheticEvent>(handler: ((event: E) => void) | undefined) {
  if (!handler) return undefined;
  return (event: E) => {
    if (event.target instanceof Node && event.currentTarget.contains(event.target)) handler(event);
  };
}

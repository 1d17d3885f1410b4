import type { SyntheticEvent } from "react";

/**
 * React hands events on from a dialog to the component that opened it, although it lies elsewhere in the page: a
 * click in a question would open the card behind it. Whatever is clickable as a whole wraps its handlers in this.
 */
export function ownEvent<E extends SyntheticEvent>(handler: ((event: E) => void) | undefined) {
  if (!handler) return undefined;
  return (event: E) => {
    if (event.target instanceof Node && event.currentTarget.contains(event.target)) handler(event);
  };
}

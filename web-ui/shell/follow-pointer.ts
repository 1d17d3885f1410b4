import type { PointerEvent } from "react";

/**
 * Follows the pointer from a press of its main button until its release, wherever that happens. `onMove` gets the
 * distance from the start, in pixels.
 */
export function followPointer(
  event: PointerEvent<HTMLElement>,
  onMove: (right: number, down: number) => void,
  onEnd?: () => void,
): void {
  if (event.button !== 0) return;
  // Otherwise the drag would select text.
  event.preventDefault();
  const { currentTarget: element, pointerId, clientX: startX, clientY: startY } = event;
  element.setPointerCapture(pointerId);
  const move = ({ clientX, clientY }: { clientX: number; clientY: number }) =>
    onMove(clientX - startX, clientY - startY);
  const end = () => {
    element.removeEventListener("pointermove", move);
    element.removeEventListener("lostpointercapture", end);
    onEnd?.();
  };
  element.addEventListener("pointermove", move);
  element.addEventListener("lostpointercapture", end);
}

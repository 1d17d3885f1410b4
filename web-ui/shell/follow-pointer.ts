import type { PointerEvent } from "react";

/**
 * Follows the pointer from a press of its main button until it is let go, wherever it is by then. `onMove` gets how far
 * it is from where it was pressed.
 */
export function followPointer(
  event: PointerEvent<HTMLElement>,
  onMove: (right: number, down: number) => void,
  onEnd?: () => void,
): void {
  if (event.button !== 0) return;
  // Or the drag would select text.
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

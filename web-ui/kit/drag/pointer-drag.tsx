import { DragOverlay, useDraggable } from "@dnd-kit/core";
import { getEventCoordinates } from "@dnd-kit/utilities";
import { useContext, useEffect, useLayoutEffect, useRef } from "react";
import { createPortal } from "react-dom";
import { scrollUnder } from "./auto-scroll.js";
import { AreaContext, useDragState } from "./drag-context.js";

/** Shows the dragged item under the pointer, scrolls near an edge and handles the end of the drag. */
export function PointerDrag() {
  const { store } = useContext(AreaContext);
  const isDragging = useDragState(({ dragged, isByKeys }) => !!dragged && !isByKeys);
  // One draggable for all items, because the library renders every draggable again when a drag begins or ends.
  const { listeners, setNodeRef } = useDraggable({ id: "pressed" });
  useLayoutEffect(() => {
    store.press = (event, item) => {
      store.pressed = item;
      setNodeRef(item.element);
      listeners?.[event.type === "touchstart" ? "onTouchStart" : "onMouseDown"]?.(event);
    };
  }, [store, listeners, setNodeRef]);
  useEffect(() => {
    // Handle the end of the drag here, because the library is too slow for fast users: it reports a move only after
    // rendering it, and doesn't report an end before it has rendered the beginning.
    const onRelease = (event: Event) => {
      if (!store.state.dragged || store.state.isByKeys) return;
      const point = getEventCoordinates(event);
      if (point) store.pointAt(point);
      if (event.type === "touchcancel") store.putBack();
      else store.drop();
    };
    const endings = ["mouseup", "touchend", "touchcancel"] as const;
    for (const name of endings) window.addEventListener(name, onRelease, true);
    return () => {
      for (const name of endings) window.removeEventListener(name, onRelease, true);
    };
  }, [store]);
  useEffect(() => {
    if (!isDragging) return;
    let frame = requestAnimationFrame(function scroll() {
      if (scrollUnder(store.pointer)) store.pointAt(store.pointer);
      frame = requestAnimationFrame(scroll);
    });
    // Escape puts the item back and does nothing else, wherever the focus is.
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== "Escape") return;
      event.preventDefault();
      event.stopImmediatePropagation();
      store.putBack();
      // Send the key to the library as well, otherwise it wouldn't end its own drag.
      document.dispatchEvent(new KeyboardEvent("keydown", { code: "Escape" }));
    };
    window.addEventListener("keydown", onKeyDown, true);
    return () => {
      cancelAnimationFrame(frame);
      window.removeEventListener("keydown", onKeyDown, true);
    };
  }, [isDragging, store]);
  return createPortal(
    <DragOverlay dropAnimation={null} zIndex={100} style={{ pointerEvents: "none" }}>
      {isDragging && <DraggedCopy />}
    </DragOverlay>,
    document.body,
  );
}

/**
 * Shows a copy of the dragged element's HTML. Rendering the component a second time would start its queries and timers
 * again.
 */
function DraggedCopy() {
  const { store } = useContext(AreaContext);
  const frame = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const copy = store.state.dragged?.element.cloneNode(true);
    if (!(copy instanceof HTMLElement)) return;
    copy.removeAttribute("data-dragged");
    for (const element of [copy, ...copy.querySelectorAll("[id]")]) element.removeAttribute("id");
    frame.current?.replaceChildren(copy);
  }, [store]);
  return (
    <div
      ref={frame}
      inert
      className="cursor-grabbing overflow-hidden rounded-card bg-elev text-body text-ink shadow-float"
    />
  );
}

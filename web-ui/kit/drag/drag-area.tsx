import {
  DndContext,
  type DragMoveEvent,
  MouseSensor,
  TouchSensor,
  useSensor,
  useSensors,
} from "@dnd-kit/core";
import { getEventCoordinates } from "@dnd-kit/utilities";
import { type ReactNode, useId, useLayoutEffect, useMemo, useState } from "react";
import { AreaContext, useDragState } from "./drag-context.js";
import { type DragRules, DragStore } from "./drag-store.js";
import { PointerDrag } from "./pointer-drag.js";

const MOUSE = { activationConstraint: { distance: 5 } };
/** A finger that moves sooner than this scrolls instead of dragging. */
const TOUCH = { activationConstraint: { delay: 250, tolerance: 5 } };

/**
 * Turns off the drag library's announcements for screen readers, because they contain ids. `Announcement` uses names
 * instead.
 */
const silence = () => undefined;
const SILENT = {
  announcements: { onDragStart: silence, onDragOver: silence, onDragEnd: silence, onDragCancel: silence },
  screenReaderInstructions: { draggable: "" },
  restoreFocus: false,
};

/**
 * Turns off the library's search for drop targets, because `DragStore` finds the drop position from the element under
 * the pointer.
 */
const noCollisions = () => [];

export interface DragAreaProps extends DragRules {
  /** Whether nothing can be dragged, for example because a search hides some of the items. */
  disabled?: boolean;
  children: ReactNode;
}

/**
 * Contains the `DragList`s between which items can be dragged. `onDrop` gets the item's new neighbours, not an index;
 * `orderAfterDrop(order, drop.id, drop)` returns the whole new order. A list that `canDrop` refuses shows no drop
 * position.
 */
export function DragArea({ onDrop, canDrop, disabled = false, children }: DragAreaProps) {
  const [store] = useState(() => new DragStore());
  const hintId = useId();
  const openHintId = useId();
  const sensors = useSensors(useSensor(MouseSensor, MOUSE), useSensor(TouchSensor, TOUCH));
  const area = useMemo(
    () => ({ store, isDisabled: disabled, openHintId, hintId }),
    [store, disabled, openHintId, hintId],
  );
  useLayoutEffect(() => {
    store.rules = { onDrop, canDrop };
  }, [store, onDrop, canDrop]);

  const onDragMove = (event: DragMoveEvent) => {
    const point = pointerOf(event);
    if (point) store.pointAt(point);
  };
  return (
    <AreaContext value={area}>
      <DndContext
        sensors={sensors}
        collisionDetection={noCollisions}
        autoScroll={false}
        accessibility={SILENT}
        onDragStart={() => store.pressed && store.lift(store.pressed, false)}
        onDragMove={onDragMove}
        onDragEnd={() => store.drop()}
        onDragCancel={() => store.putBack()}
      >
        {children}
        <PointerDrag />
      </DndContext>
      <p id={openHintId} hidden>
        Enter opens it.
      </p>
      <p id={hintId} hidden>
        Space lifts it to move it with the arrow keys.
      </p>
      <Announcement />
    </AreaContext>
  );
}

function Announcement() {
  const message = useDragState((state) => state.message);
  return (
    // Must be at the top. Below a list that scrolls, the hidden text would make everything around the list scroll too.
    <p aria-live="assertive" className="sr-only top-0">
      {message}
    </p>
  );
}

function pointerOf({ activatorEvent, active }: DragMoveEvent): { x: number; y: number } | null {
  const start = getEventCoordinates(activatorEvent);
  const { initial, translated } = active.rect.current;
  if (!start || !initial || !translated) return null;
  return { x: start.x + translated.left - initial.left, y: start.y + translated.top - initial.top };
}

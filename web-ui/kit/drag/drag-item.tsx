import {
  type HTMLAttributes,
  type KeyboardEvent,
  type SyntheticEvent,
  useContext,
  useEffect,
  useLayoutEffect,
  useRef,
} from "react";
import { classNames } from "../class-names.js";
import { tabStops } from "../hold-tab.js";
import { AreaContext, ListContext, useDragState } from "./drag-context.js";
import type { ArrowKey, Axis } from "./drag-order.js";
import { ITEM_MARK } from "./drag-store.js";
import { isGrip } from "./is-grip.js";

export interface DragItemProps extends HTMLAttributes<HTMLDivElement> {
  /** Unique among the items of its kind. */
  id: string;
  /** The item's name for screen readers. */
  label: string;
  /** Whether the user can't drag the item. Other items can still be dropped next to it. */
  disabled?: boolean;
  /**
   * "marked" means that the user can drag the item only by an element with `data-drag-grip`, such as a column's header.
   */
  grip?: "anywhere" | "marked";
}

/**
 * An item that can be dragged within its list and to other lists of the same kind. With the keyboard, Space lifts and
 * drops it, the arrow keys move it, and Escape puts it back. The caller handles Enter and clicks. The keys work on the
 * focused element. This is the item itself if it has a `tabIndex`, or an element inside it. A button inside needs
 * `data-drag-grip` for that.
 */
export function DragItem({ id, label, disabled, grip = "anywhere", ...rest }: DragItemProps) {
  const { store, isDisabled } = useContext(AreaContext);
  const list = useContext(ListContext);
  const root = useRef<HTMLDivElement>(null);
  const isFixed = disabled || isDisabled;
  const isDragged = useDragState(({ dragged }) => dragged?.id === id && dragged.kind === list.kind);
  const mark = useDragState(({ dragged, markedPosition }) => {
    if (markedPosition?.list !== list.id || dragged?.kind !== list.kind) return null;
    if (markedPosition.before === id) return "before";
    return markedPosition.before === null && markedPosition.after === id ? "after" : null;
  });

  useLayoutEffect(() => {
    const element = root.current;
    if (!element) return;
    store.items.set(element, { id, label, list: list.id, kind: list.kind, element });
    return () => void store.items.delete(element);
  }, [store, id, label, list]);

  useLayoutEffect(() => {
    const dropped = store.droppedByKeys;
    if (dropped?.id !== id || dropped.kind !== list.kind || document.activeElement !== document.body) return;
    const element = root.current;
    const stop = element && (element.tabIndex >= 0 ? element : tabStops(element)[0]);
    stop?.focus({ preventScroll: true });
  }, [store, id, list.kind]);

  // If new data from the server removes the focused item, there is no blur event, so end its drag here.
  useEffect(
    () => () => {
      const { dragged, isByKeys } = store.state;
      if (isByKeys && dragged?.id === id && dragged.kind === list.kind) store.putBack();
    },
    [store, id, list.kind],
  );

  const takesHold = (target: EventTarget) =>
    !isFixed && !!root.current && isGrip(target, root.current, grip === "marked");
  const press = (event: SyntheticEvent) => {
    const item = root.current && store.items.get(root.current);
    if (item && takesHold(event.target)) store.press(event, item);
  };
  const onKeyDown = (event: KeyboardEvent<HTMLDivElement>) => {
    rest.onKeyDown?.(event);
    const item = root.current && store.items.get(root.current);
    if (event.defaultPrevented || !item || !takesHold(event.target)) return;
    if (isDragged && store.state.isByKeys) {
      if (isArrow(event.key)) store.step(event.key);
      else if (event.key === " ") {
        // If the user holds Space down after lifting the item, it must not be dropped again.
        if (!event.repeat) store.drop();
      } else if (event.key === "Escape") store.putBack();
      else return;
    } else if (event.key === " " && !event.repeat && !hasModifier(event)) store.lift(item, true);
    else return;
    event.preventDefault();
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: callers give the role; one that holds buttons can't be a button.
    <div
      {...rest}
      {...{ [ITEM_MARK]: id }}
      ref={root}
      data-dragged={isDragged ? "" : undefined}
      onMouseDown={(event) => {
        rest.onMouseDown?.(event);
        if (event.button === 0) press(event);
      }}
      onTouchStart={(event) => {
        rest.onTouchStart?.(event);
        press(event);
      }}
      onKeyDown={onKeyDown}
      onKeyUp={(event) => {
        rest.onKeyUp?.(event);
        // Otherwise a button would treat the Space that lifts or drops the item as a click.
        if (event.key === " " && takesHold(event.target)) event.preventDefault();
      }}
      onBlur={(event) => {
        rest.onBlur?.(event);
        // If the focus only moves to another window, the drag goes on.
        if (isDragged && store.state.isByKeys && document.hasFocus()) store.putBack();
      }}
      className={classNames("relative data-dragged:opacity-50", rest.className)}
    >
      {rest.children}
      {mark && <DropLine axis={list.axis} isBefore={mark === "before"} />}
    </div>
  );
}

/**
 * Shows where the dragged item would be dropped: a line in the middle of the gap between two items. A list can set the
 * size of its gaps with `--drag-gap`.
 */
function DropLine({ axis, isBefore }: { axis: Axis; isBefore: boolean }) {
  const offset = "calc(var(--drag-gap, 0.5rem) / -2 - 1px)";
  const [side, shape] =
    axis === "vertical"
      ? [isBefore ? "top" : "bottom", "inset-x-0 h-0.5"]
      : [isBefore ? "left" : "right", "inset-y-0 w-0.5"];
  return (
    <span
      aria-hidden="true"
      style={{ [side]: offset }}
      className={classNames("pointer-events-none absolute z-1 rounded-pill bg-accent", shape)}
    />
  );
}

function isArrow(key: string): key is ArrowKey {
  return /^Arrow(Up|Down|Left|Right)$/.test(key);
}

function hasModifier({ ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean {
  return ctrlKey || metaKey || altKey || shiftKey;
}

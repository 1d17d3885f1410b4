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
  /** What it is called when it is said where it goes. */
  label: string;
  /** Stays where it is, but others can be dropped beside it. */
  disabled?: boolean;
  /** "marked": it is taken hold of only by what carries `data-drag-grip`, such as the header of a column. */
  grip?: "anywhere" | "marked";
}

/**
 * Something that can be dragged within its list and to others of the same kind, by the pointer or with the keys:
 * Space lifts and drops it, arrows move it, Escape puts it back. Enter and clicks are the caller's. What has the
 * focus (this element with a `tabIndex`, or one inside) takes the keys; a button needs the mark `data-drag-grip`.
 */
export function DragItem({ id, label, disabled, grip = "anywhere", ...rest }: DragItemProps) {
  const { store, isDisabled } = useContext(AreaContext);
  const list = useContext(ListContext);
  const root = useRef<HTMLDivElement>(null);
  const isFixed = disabled || isDisabled;
  const isDragged = useDragState(({ dragged }) => dragged?.id === id && dragged.kind === list.kind);
  const mark = useDragState(({ dragged, markedPlace }) => {
    if (markedPlace?.list !== list.id || dragged?.kind !== list.kind) return null;
    if (markedPlace.before === id) return "before";
    return markedPlace.before === null && markedPlace.after === id ? "after" : null;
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

  // Taken away by a poll, it is never left.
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
        // Held down, the Space that lifted it doesn't drop it again.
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
        // A button would take the Space that lifted it for a click.
        if (event.key === " " && takesHold(event.target)) event.preventDefault();
      }}
      onBlur={(event) => {
        rest.onBlur?.(event);
        // Another window may take the focus for a while.
        if (isDragged && store.state.isByKeys && document.hasFocus()) store.putBack();
      }}
      className={classNames("relative data-dragged:opacity-50", rest.className)}
    >
      {rest.children}
      {mark && <DropLine axis={list.axis} isBefore={mark === "before"} />}
    </div>
  );
}

/** In the middle of the gap between two items, which a list may set with `--drag-gap`. */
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

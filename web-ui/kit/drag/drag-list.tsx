import { type HTMLAttributes, useContext, useLayoutEffect, useMemo, useRef } from "react";
import { AreaContext, ListContext, useDragState } from "./drag-context.js";
import type { Axis } from "./drag-order.js";

export interface DragListProps extends HTMLAttributes<HTMLDivElement> {
  /** Unique in its `DragArea`. */
  id: string;
  /** Items can only be moved between lists of the same kind. */
  kind: string;
  /** The list's name for screen readers. */
  label: string;
  axis?: Axis;
  /**
   * Whether the user chooses the position of an item from another list. If not, it gets its position automatically, and
   * only the list as a whole is highlighted. Defaults to true.
   */
  placesOthers?: boolean;
}

/**
 * A list of `DragItem`s. They can be dropped anywhere on it, even on other elements that it contains, such as a
 * column's header. It has `data-over` while an item would be dropped in it.
 */
export function DragList(props: DragListProps) {
  const { id, kind, label, axis = "vertical", placesOthers = true, ...rest } = props;
  const { store } = useContext(AreaContext);
  const root = useRef<HTMLDivElement>(null);
  const isOver = useDragState(({ dragged, position }) => dragged?.kind === kind && position?.list === id);
  const list = useMemo(() => ({ id, kind, axis }), [id, kind, axis]);
  useLayoutEffect(() => {
    const element = root.current;
    if (!element) return;
    store.lists.set(element, { id, kind, label, axis, placesOthers, element });
    return () => void store.lists.delete(element);
  }, [store, id, kind, label, axis, placesOthers]);
  return (
    <ListContext value={list}>
      <div {...rest} ref={root} data-over={isOver ? "" : undefined} />
    </ListContext>
  );
}

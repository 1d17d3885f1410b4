import { type HTMLAttributes, useContext, useLayoutEffect, useMemo, useRef } from "react";
import { AreaContext, ListContext, useDragState } from "./drag-context.js";
import type { Axis } from "./drag-order.js";

export interface DragListProps extends HTMLAttributes<HTMLDivElement> {
  /** Unique in its area. */
  id: string;
  /** Takes only items of lists of the same kind. */
  kind: string;
  /** Names the list when it is said where something lands. */
  label: string;
  axis?: Axis;
  /** False: what comes from another list finds its place by itself, so only the list as a whole is marked. */
  placesOthers?: boolean;
}

/**
 * A list of `DragItem`s, and the place where they can be dropped: all of it counts, so it may hold more than the
 * items, such as a column's header. `data-over` stands on it while something would land in it.
 */
export function DragList(props: DragListProps) {
  const { id, kind, label, axis = "vertical", placesOthers = true, ...rest } = props;
  const { store } = useContext(AreaContext);
  const root = useRef<HTMLDivElement>(null);
  const isOver = useDragState(({ dragged, place }) => dragged?.kind === kind && place?.list === id);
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

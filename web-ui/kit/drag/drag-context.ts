import { createContext, useContext, useSyncExternalStore } from "react";
import type { Axis } from "./drag-order.js";
import { type DragState, DragStore } from "./drag-store.js";

export interface AreaContextValue {
  store: DragStore;
  isDisabled: boolean;
  /**
   * The id of the hidden text that explains how to open an item with the keyboard. `hintId` is the id of the text that
   * explains how to move one.
   */
  openHintId: string;
  hintId: string;
}

export const AreaContext = createContext<AreaContextValue>({
  store: new DragStore(),
  isDisabled: true,
  openHintId: "",
  hintId: "",
});

export interface ListContextValue {
  id: string;
  kind: string;
  axis: Axis;
}

export const ListContext = createContext<ListContextValue>({ id: "", kind: "", axis: "vertical" });

/**
 * Returns a part of the drag state. The caller renders again only if this part has changed. Each step of a drag changes
 * it for only two or three of hundreds of items.
 */
export function useDragState<Part extends string | boolean | null>(pick: (state: DragState) => Part): Part {
  const { store } = useContext(AreaContext);
  const read = () => pick(store.state);
  return useSyncExternalStore(store.subscribe, read, read);
}

/**
 * Returns the id of the text that explains how to move an item, for `aria-describedby` of the element that handles the
 * item's keys. Undefined while nothing can be dragged.
 */
export function useDragHint(): string | undefined {
  const { isDisabled, hintId } = useContext(AreaContext);
  return isDisabled ? undefined : hintId;
}

/**
 * Returns the id of the text that explains how to open an item, for `aria-describedby` of an element that Enter opens.
 */
export function useOpenHint(): string {
  return useContext(AreaContext).openHintId;
}

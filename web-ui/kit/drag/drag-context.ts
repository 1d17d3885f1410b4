import { createContext, useContext, useSyncExternalStore } from "react";
import type { Axis } from "./drag-order.js";
import { type DragState, DragStore } from "./drag-store.js";

export interface AreaContextValue {
  store: DragStore;
  isDisabled: boolean;
  /** The ids of the sentences that tell how to open and to move things by keys. */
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

/** Draws the caller again only when what it picks has changed: of hundreds of items, two or three. */
export function useDragState<Part extends string | boolean | null>(pick: (state: DragState) => Part): Part {
  const { store } = useContext(AreaContext);
  const read = () => pick(store.state);
  return useSyncExternalStore(store.subscribe, read, read);
}

/** For `aria-describedby` of the element that takes the keys of an item. */
export function useDragHint(): string | undefined {
  const { isDisabled, hintId } = useContext(AreaContext);
  return isDisabled ? undefined : hintId;
}

/** The same for one that Enter opens. */
export function useOpenHint(): string {
  return useContext(AreaContext).openHintId;
}

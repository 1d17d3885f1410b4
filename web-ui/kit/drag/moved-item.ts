import { tabStops } from "../hold-tab.js";
import { ITEM_MARK } from "./drag-store.js";

/** An item that was put into another list is there anew. For what has gone with it, gives the item's first stop there. */
export function movedItem(gone: Element): HTMLElement | null {
  const id = gone.closest(`[${ITEM_MARK}]`)?.getAttribute(ITEM_MARK);
  const item = id && document.querySelector<HTMLElement>(`[${ITEM_MARK}="${CSS.escape(id)}"]`);
  return (item && tabStops(item)[0]) || null;
}

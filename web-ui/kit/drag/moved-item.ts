import { tabStops } from "../hold-tab.js";
import { ITEM_MARK } from "./drag-store.js";

/**
 * Moving an item to another list creates its elements again. For an element that has gone with the old ones, returns
 * the moved item's first focusable element. Null if there is none.
 */
export function movedItem(gone: Element): HTMLElement | null {
  const id = gone.closest(`[${ITEM_MARK}]`)?.getAttribute(ITEM_MARK);
  const item = id && document.querySelector<HTMLElement>(`[${ITEM_MARK}="${CSS.escape(id)}"]`);
  return (item && tabStops(item)[0]) || null;
}

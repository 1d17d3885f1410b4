import { tabStops } from "../hold-tab.js";
import { ITEM_MARK } from "./drag-store.js";

/**
 * Finds an item again after it was moved to another list, which replaces its elements. `gone` is one of the old
 * elements. Returns the item's first focusable element. Null if there is none.
 */
export function movedItem(gone: Element): HTMLElement | null {
  const id = gone.closest(`[${ITEM_MARK}]`)?.getAttribute(ITEM_MARK);
  const item = id && document.querySelector<HTMLElement>(`[${ITEM_MARK}="${CSS.escape(id)}"]`);
  return (item && tabStops(item)[0]) || null;
}

import { ITEM_MARK } from "./drag-store.js";

/** Marks an element by which the user can drag the item, even if it is a control inside the item. */
const GRIP_MARK = "data-drag-grip";

const CONTROL =
  'a[href], button, input, select, textarea, label, summary, [contenteditable="true"], [role="button"]';

/**
 * Whether the user can drag the item by this element. They can't if it belongs to a nested item, to a dialog that the
 * item has opened, or to a control inside the item that isn't marked as a grip.
 */
export function isGrip(target: EventTarget, item: HTMLElement, onlyMarked: boolean): boolean {
  if (!(target instanceof Element) || target.closest(`[${ITEM_MARK}]`) !== item) return false;
  const grip = target.closest(`[${GRIP_MARK}]`);
  const control = target.closest(CONTROL);
  const isOwnControl = control !== null && control !== item && item.contains(control);
  if (isOwnControl && !(grip && control.contains(grip))) return false;
  return !onlyMarked || (!!grip && item.contains(grip));
}

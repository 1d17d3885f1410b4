import { ITEM_MARK } from "./drag-store.js";

/** On a control inside an item, it makes the control a place to take hold of the item all the same. */
const GRIP_MARK = "data-drag-grip";

const CONTROL =
  'a[href], button, input, select, textarea, label, summary, [contenteditable="true"], [role="button"]';

/**
 * Whether a press or a key on this element lifts the item. What belongs to a control inside it, to an item inside
 * it or to a dialog that it opened does not.
 */
export function isGrip(target: EventTarget, item: HTMLElement, onlyMarked: boolean): boolean {
  if (!(target instanceof Element) || target.closest(`[${ITEM_MARK}]`) !== item) return false;
  const grip = target.closest(`[${GRIP_MARK}]`);
  const control = target.closest(CONTROL);
  const isOwnControl = control !== null && control !== item && item.contains(control);
  if (isOwnControl && !(grip && control.contains(grip))) return false;
  return !onlyMarked || (!!grip && item.contains(grip));
}

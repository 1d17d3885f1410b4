import { topmostModal } from "../kit/layer.js";

/** Whether a screen may react to a key that was pressed anywhere. Dialogs, menus and terminals need their own keys. */
export function isForThePage({ defaultPrevented, target }: KeyboardEvent): boolean {
  if (defaultPrevented || topmostModal()) return false;
  return !(target instanceof Element && target.closest('.xterm, [role="menu"]'));
}

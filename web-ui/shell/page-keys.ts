import { topmostModal } from "../kit/layer.js";

/** Whether a screen may take a key that was pressed anywhere: a dialog, a menu or a terminal needs its own. */
export function isForThePage({ defaultPrevented, target }: KeyboardEvent): boolean {
  if (defaultPrevented || topmostModal()) return false;
  return !(target instanceof Element && target.closest('.xterm, [role="menu"]'));
}

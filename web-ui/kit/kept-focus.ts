import { type RefObject, useEffect } from "react";
import { tabStops } from "./hold-tab.js";
import { topmostModal } from "./layer.js";
import { controlMovedUp, type RowPosition, rowPositionOf } from "./row-position.js";

/**
 * Keeps the keyboard's position when the focused control is disabled or removed. For a dialog, or for a part of a
 * screen with `tabIndex={-1}`.
 *
 * - A control that was disabled while it saved gets the focus back.
 * - If a button has removed its own row, the same button of the next row gets the focus.
 * - After a control that stays disabled, such as the Save button of a saved form, Tab continues from there.
 *
 * Otherwise Tab would start at the top again.
 */
export function useKeptFocus(dialog: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = dialog.current;
    if (!element) return;
    /** The focused control and the elements around it, from the inside out. */
    let way: Element[] = [];
    let rowPosition: RowPosition | null = null;
    const remember = ({ target }: FocusEvent) => {
      // If the dialog itself gets the focus, move it on to a control. This happens if a confirmation closes and the
      // button that opened it is disabled by then.
      if (target === element) return queueMicrotask(giveBack);
      rowPosition = target instanceof Element ? rowPositionOf(target) : null;
      way = [];
      for (let at = target; at instanceof Element && at !== element.parentElement; at = at.parentElement) {
        way.push(at);
      }
    };
    /** Forgets the old position if the user presses something else in the dialog. */
    const forget = ({ target }: PointerEvent) => {
      if (target instanceof Node && document.activeElement?.contains(target) && !isLost()) return;
      way = [];
      rowPosition = null;
    };
    /**
     * Whether the focus is moving to another control. In between, no element has it, and the old control may already
     * save and render again.
     */
    let isMoving = false;
    const leave = ({ relatedTarget }: FocusEvent) => {
      isMoving = relatedTarget !== null;
    };
    const arrive = () => {
      isMoving = false;
    };
    const isLost = () => {
      const focused = document.activeElement;
      if (isMoving || (focused && focused !== document.body && focused !== element)) return false;
      // If another dialog is above this one, it handles the focus itself.
      const modal = topmostModal();
      return !modal || modal === element;
    };
    const giveBack = () => {
      const [last] = way;
      if (!last || !isLost()) return;
      const next = rowPosition && controlMovedUp(rowPosition);
      if (next) {
        // Wait if this control is disabled while the change is being saved. It gets the focus afterwards.
        if (next.matches(":disabled")) return;
        next.focus({ preventScroll: true });
        return;
      }
      const around = way.find((other) => other.isConnected);
      const left = around instanceof HTMLElement && (tabStops(around)[0] ?? rowOf(around, element));
      // If the whole content is gone, such as a step of the dialog, focus the dialog itself, because its first control
      // is the close button.
      const target = around === last || around === element ? around : left;
      if (target instanceof HTMLElement && !target.matches(":disabled"))
        target.focus({ preventScroll: true });
    };
    const goOn = (event: KeyboardEvent) => {
      const [last] = way;
      if (event.key !== "Tab" || !last?.isConnected || !isLost()) return;
      const { DOCUMENT_POSITION_PRECEDING, DOCUMENT_POSITION_FOLLOWING } = Node;
      const side = event.shiftKey ? DOCUMENT_POSITION_PRECEDING : DOCUMENT_POSITION_FOLLOWING;
      const stops = tabStops(element).filter((stop) => last.compareDocumentPosition(stop) & side);
      const next = event.shiftKey ? stops.at(-1) : stops[0];
      if (!next) return;
      event.preventDefault();
      next.focus();
    };
    const observer = new MutationObserver(giveBack);
    // Listen in the capture phase, to run before the dialog's own handler, which moves a lost focus to the first
    // control.
    document.addEventListener("keydown", goOn, true);
    element.addEventListener("pointerdown", forget, true);
    document.addEventListener("focusin", arrive, true);
    element.addEventListener("focusin", remember);
    element.addEventListener("focusout", leave);
    observer.observe(element, { subtree: true, childList: true, attributeFilter: ["disabled"] });
    return () => {
      observer.disconnect();
      document.removeEventListener("keydown", goOn, true);
      element.removeEventListener("pointerdown", forget, true);
      document.removeEventListener("focusin", arrive, true);
      element.removeEventListener("focusin", remember);
      element.removeEventListener("focusout", leave);
    };
  }, [dialog]);
}

/**
 * Returns the row around an element, which gets the focus when the row's last control is gone. Null if no row can take
 * the focus.
 */
function rowOf(around: HTMLElement, within: HTMLElement): HTMLElement | null {
  const row = around.closest<HTMLElement>("[tabindex]");
  return row && row !== within && within.contains(row) ? row : null;
}

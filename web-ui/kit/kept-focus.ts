import { type RefObject, useEffect } from "react";
import { tabStops } from "./hold-tab.js";
import { topmostModal } from "./layer.js";
import { controlMovedUp, type RowPlace, rowPlaceOf } from "./row-place.js";

/**
 * For a dialog, or a part of a screen that takes the focus of presses beside its controls (`tabIndex={-1}`). Gives the
 * focus back to a control that was disabled while it saved, and to what stands around one that went, such as the button
 * that removed its own row: then the same button of the next row has it. From one that stays disabled, such as the
 * Save button of a saved form, the next Tab goes on. Without all that it begins at the top.
 */
export function useKeptFocus(dialog: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = dialog.current;
    if (!element) return;
    /** The focused control, then what it lies in, up to the dialog. */
    let way: Element[] = [];
    let place: RowPlace | null = null;
    const remember = ({ target }: FocusEvent) => {
      // A question that closes gives the focus to the dialog when the button that asked it is disabled by then.
      if (target === element) return queueMicrotask(giveBack);
      place = target instanceof Element ? rowPlaceOf(target) : null;
      way = [];
      for (let at = target; at instanceof Element && at !== element.parentElement; at = at.parentElement) {
        way.push(at);
      }
    };
    /** A press beside all controls: the old place is no longer wanted. */
    const forget = ({ target }: PointerEvent) => {
      if (target instanceof Node && document.activeElement?.contains(target) && !isLost()) return;
      way = [];
      place = null;
    };
    /** On its way to another control: nothing has it while the left one saves and is drawn anew. */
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
      // A dialog over this one sees to its own.
      const modal = topmostModal();
      return !modal || modal === element;
    };
    const giveBack = () => {
      const [last] = way;
      if (!last || !isLost()) return;
      const next = place && controlMovedUp(place);
      if (next) {
        // While the change is under way it is disabled, and gets the focus afterwards.
        if (next.matches(":disabled")) return;
        next.focus({ preventScroll: true });
        return;
      }
      const around = way.find((other) => other.isConnected);
      const left = around instanceof HTMLElement && (tabStops(around)[0] ?? rowOf(around, element));
      // When all went that lay in the dialog, such as one of its steps, its first stop is what closes it.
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
    // Before the dialog, which takes a lost focus back to its first stop.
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

/** What a row of a list takes the focus for when its last control has gone. */
function rowOf(around: HTMLElement, within: HTMLElement): HTMLElement | null {
  const row = around.closest<HTMLElement>("[tabindex]");
  return row && row !== within && within.contains(row) ? row : null;
}

import { type RefObject, useEffect } from "react";
import { tabStops } from "../../kit/hold-tab.js";

/**
 * Gives the focus back to a control that was disabled while it saved, and to what stands around one that went, such
 * as the button that removed its own row. Without it the next Tab begins at the top of the dialog.
 */
export function useKeptFocus(area: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = area.current;
    if (!element) return;
    /** The focused control, then what it lies in, up to the area. */
    let way: Element[] = [];
    const remember = ({ target }: FocusEvent) => {
      way = [];
      for (let at = target; at instanceof Element && at !== element.parentElement; at = at.parentElement) {
        way.push(at);
      }
    };
    const giveBack = () => {
      const [last] = way;
      const focused = document.activeElement;
      if (!last || (focused && focused !== document.body)) return;
      const around = way.find((other) => other.isConnected);
      const target = around === last ? last : around instanceof HTMLElement && tabStops(around)[0];
      if (target instanceof HTMLElement && !target.matches(":disabled"))
        target.focus({ preventScroll: true });
    };
    const observer = new MutationObserver(giveBack);
    element.addEventListener("focusin", remember);
    observer.observe(element, { subtree: true, childList: true, attributeFilter: ["disabled"] });
    return () => {
      observer.disconnect();
      element.removeEventListener("focusin", remember);
    };
  }, [area]);
}

import { type RefObject, useLayoutEffect } from "react";

/** A card that goes while it has the focus leaves it to its neighbour: the keyboard would begin at the page's top. */
export function useFocusHeir(card: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const element = card.current;
    return () => {
      if (!element?.contains(document.activeElement)) return;
      const item = element.closest("[data-card]");
      const next = item?.nextElementSibling ?? item?.previousElementSibling;
      const heir = next?.querySelector<HTMLElement>('[role="group"]');
      // In the same drawing it may have come up in another column, and taken the focus along.
      queueMicrotask(() => document.activeElement === document.body && heir?.focus({ preventScroll: true }));
    };
  }, [card]);
}

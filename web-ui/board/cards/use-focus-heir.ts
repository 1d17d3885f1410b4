import { type RefObject, useLayoutEffect } from "react";

/** The card that has gone in this drawing with the focus on it. */
let lastHolder: string | null = null;

/**
 * A card that its agent's work puts into another column comes up anew there, and keeps the focus. One that goes for good,
 * or is completed, leaves it to its neighbour: the keyboard would begin at the page's top.
 */
export function useFocusHeir(card: RefObject<HTMLElement | null>, id: string): void {
  useLayoutEffect(() => {
    const element = card.current;
    if (lastHolder === id && isFocusLost()) element?.focus({ preventScroll: true });
    return () => {
      if (!element?.contains(document.activeElement)) return;
      lastHolder = id;
      const item = element.closest("[data-card]");
      const next = item?.nextElementSibling ?? item?.previousElementSibling;
      const heir = next?.querySelector<HTMLElement>('[role="group"]');
      queueMicrotask(() => {
        lastHolder = null;
        if (isFocusLost()) heir?.focus({ preventScroll: true });
      });
    };
  }, [card, id]);
}

const isFocusLost = () => document.activeElement === document.body;

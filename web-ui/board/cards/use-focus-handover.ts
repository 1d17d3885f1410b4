import { type RefObject, useLayoutEffect } from "react";

/** The card that had the focus and was removed in the current render. */
let lastHolder: string | null = null;

/**
 * Keeps the focus when a card moves to another column, where it is mounted again. If a card is deleted or completed,
 * its neighbour gets the focus. Otherwise the keyboard would start at the top of the page.
 */
export function useFocusHandover(card: RefObject<HTMLElement | null>, id: string): void {
  useLayoutEffect(() => {
    const element = card.current;
    if (lastHolder === id && isFocusLost()) element?.focus({ preventScroll: true });
    return () => {
      if (!element?.contains(document.activeElement)) return;
      lastHolder = id;
      const item = element.closest("[data-card]");
      const next = item?.nextElementSibling ?? item?.previousElementSibling;
      const neighbour = next?.querySelector<HTMLElement>('[role="group"]');
      queueMicrotask(() => {
        lastHolder = null;
        if (isFocusLost()) neighbour?.focus({ preventScroll: true });
      });
    };
  }, [card, id]);
}

const isFocusLost = () => document.activeElement === document.body;

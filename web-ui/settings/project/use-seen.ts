/*
 * Tracks whether an element is in the viewport now and whether it ever was, through an
 * IntersectionObserver that is disconnected on unmount.
 */
import { type RefObject, useEffect, useState } from "react";

interface Visibility {
  /** Whether the element has ever been in view. */
  isSeen: boolean;
  isInView: boolean;
}

export function useSeen(element: RefObject<Element | null>): Visibility {
  const [sight, setSight] = useState<Visibility>({ isSeen: false, isInView: false });
  useEffect(() => {
    if (!element.current) return;
    const observer = new IntersectionObserver((entries) => {
      // One callback can bring several queued entries; the last one is the newest state.
      const isInView = entries.at(-1)?.isIntersecting === true;
      setSight(({ isSeen }) => ({ isSeen: isSeen || isInView, isInView }));
    });
    observer.observe(element.current);
    return () => observer.disconnect();
  }, [element]);
  return sight;
}

import { type RefObject, useEffect, useState } from "react";

/** Whether an element has been on the screen yet. Callers only load its data then. */
export function useHasBeenSeen(element: RefObject<Element | null>): boolean {
  const [isSeen, setSeen] = useState(false);
  useEffect(() => {
    const shown = element.current;
    if (!shown || isSeen) return;
    const observer = new IntersectionObserver((entries) => {
      if (entries.some(({ isIntersecting }) => isIntersecting)) setSeen(true);
    });
    observer.observe(shown);
    return () => observer.disconnect();
  }, [element, isSeen]);
  return isSeen;
}

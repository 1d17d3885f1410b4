import { type RefObject, useLayoutEffect } from "react";

const NEAR_END_PX = 100;

/**
 * Keeps a scrolling pane at its end for as long as the user is there, however its content grows: texts get their final
 * form late, and pictures their size. Whoever reads further up is held by the browser.
 */
export function useFollowEnd(pane: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const element = pane.current;
    const content = element?.firstElementChild;
    if (!element || !content) return;
    let isAtEnd = true;
    let last = 0;
    const stay = (follows: boolean) => {
      isAtEnd = follows;
      // Its own corrections would look as if the user had moved.
      element.style.overflowAnchor = follows ? "none" : "auto";
    };
    const follow = () => {
      if (!isAtEnd) return;
      element.scrollTop = element.scrollHeight;
      // Where content has got shorter, this is further up, and no move of the user's.
      last = element.scrollTop;
    };
    const look = () => {
      const { scrollTop, scrollHeight, clientHeight } = element;
      const isNear = scrollHeight - clientHeight - scrollTop < NEAR_END_PX;
      // Content that has just grown leads away from the end as well, but never up.
      if (isNear || scrollTop < last) stay(isNear);
      last = scrollTop;
    };
    stay(true);
    follow();
    const observer = new ResizeObserver(follow);
    observer.observe(element);
    observer.observe(content);
    element.addEventListener("scroll", look, { passive: true });
    return () => {
      observer.disconnect();
      element.removeEventListener("scroll", look);
    };
  }, [pane]);
}

import { type RefObject, useLayoutEffect } from "react";

const NEAR_END_PX = 100;

/**
 * Keeps a pane scrolled to its end as long as the user stays there, even if the content grows later, for example when
 * images load. If the user has scrolled up, the browser keeps that position.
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
      // While the pane follows its end, turn off the browser's own scroll corrections, because they would look as if
      // the user had scrolled.
      element.style.overflowAnchor = follows ? "none" : "auto";
    };
    const follow = () => {
      if (!isAtEnd) return;
      element.scrollTop = element.scrollHeight;
      // If the content gets shorter, the position moves up although the user hasn't scrolled, so store the new
      // position.
      last = element.scrollTop;
    };
    const checkPosition = () => {
      const { scrollTop, scrollHeight, clientHeight } = element;
      const isNear = scrollHeight - clientHeight - scrollTop < NEAR_END_PX;
      // The user has only scrolled away from the end if the position has moved up. Content that grows increases the
      // distance to the end too.
      if (isNear || scrollTop < last) stay(isNear);
      last = scrollTop;
    };
    stay(true);
    follow();
    const observer = new ResizeObserver(follow);
    observer.observe(element);
    observer.observe(content);
    element.addEventListener("scroll", checkPosition, { passive: true });
    return () => {
      observer.disconnect();
      element.removeEventListener("scroll", checkPosition);
    };
  }, [pane]);
}

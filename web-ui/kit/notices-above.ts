import { type RefObject, useLayoutEffect } from "react";

const bars = new Set<HTMLElement>();

function place(): void {
  const tops = [...bars].map((bar) => bar.getBoundingClientRect().top);
  const room = tops.length === 0 ? 0 : window.innerHeight - Math.min(...tops);
  document.documentElement.style.setProperty("--notices-above", `${room}px`);
}

/** Keeps notices above a bar of buttons at the bottom of the window, for as long as the bar exists. */
export function useNoticesAbove(bar: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const element = bar.current;
    if (!element) return;
    bars.add(element);
    const observer = new ResizeObserver(place);
    observer.observe(element);
    // Also watch the parent, because its size changes when something opens below the bar and moves it.
    if (element.parentElement) observer.observe(element.parentElement);
    place();
    return () => {
      observer.disconnect();
      bars.delete(element);
      // Wait a frame, because the bar of the next screen may not be in its final position yet.
      requestAnimationFrame(place);
    };
  }, [bar]);
}

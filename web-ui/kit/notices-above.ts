import { type RefObject, useLayoutEffect } from "react";

const bars = new Set<HTMLElement>();

function place(): void {
  const tops = [...bars].map((bar) => bar.getBoundingClientRect().top);
  const room = tops.length === 0 ? 0 : window.innerHeight - Math.min(...tops);
  document.documentElement.style.setProperty("--notices-above", `${room}px`);
}

/** Keeps the notices above a bar of buttons at the window's bottom, for as long as it is there. */
export function useNoticesAbove(bar: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const element = bar.current;
    if (!element) return;
    bars.add(element);
    const observer = new ResizeObserver(place);
    observer.observe(element);
    // What opens below the bar moves it, and takes its room from what lies around.
    if (element.parentElement) observer.observe(element.parentElement);
    place();
    return () => {
      observer.disconnect();
      bars.delete(element);
      // What comes in the place of its screen isn't there yet, and another bar may stand too high without it.
      requestAnimationFrame(place);
    };
  }, [bar]);
}

import { type RefObject, useEffect } from "react";

/** Scrolls a strip of tabs so that the selected one is visible, also after the strip becomes narrower. */
export function useChosenInSight(strip: RefObject<HTMLElement | null>, chosen: unknown): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs when another tab is selected.
  useEffect(() => {
    const element = strip.current;
    if (!element) return;
    // The observer also calls this once at the start, so a newly selected tab is scrolled into view at once.
    const observer = new ResizeObserver(() => {
      const tabs = [...element.querySelectorAll('[aria-selected="true"], [aria-pressed="true"]')];
      tabs.at(-1)?.parentElement?.scrollIntoView({ block: "nearest", inline: "nearest" });
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, [strip, chosen]);
}

import type { Terminal } from "@xterm/xterm";

const AFTER_SCROLL_MS = 16;
/** Longer than after scrolling, because one movement of the wheel goes on for a while. */
const AFTER_WHEEL_MS = 80;

/**
 * Draws all rows again after scrolling, because Safari leaves some old ones on the screen. Returns the function that
 * ends this.
 */
export function redrawAfterScrolling(terminal: Terminal, element: HTMLElement): () => void {
  const timers = new Map<number, ReturnType<typeof setTimeout>>();
  const redrawAfter = (ms: number) => {
    clearTimeout(timers.get(ms));
    const redraw = () =>
      requestAnimationFrame(() => terminal.element && terminal.refresh(0, terminal.rows - 1));
    timers.set(ms, setTimeout(redraw, ms));
  };
  const onWheel = () => redrawAfter(AFTER_WHEEL_MS);
  const scrolling = terminal.onScroll(() => redrawAfter(AFTER_SCROLL_MS));
  element.addEventListener("wheel", onWheel, { passive: true });
  return () => {
    scrolling.dispose();
    element.removeEventListener("wheel", onWheel);
    for (const timer of timers.values()) clearTimeout(timer);
  };
}

import { cutAlternateRows } from "../../../common/terminal/cut-alternate-rows.js";
import type { Emulator } from "./emulator.js";

const RESIZE_PAUSE_MS = 150;

/**
 * Fits the emulator into its element. Returns false and changes nothing while the element is collapsed or hidden,
 * because the terminal would shrink to 2 × 1 characters.
 */
export function fitEmulator(element: HTMLElement, { fit, terminal }: Emulator): boolean {
  const size = element.clientWidth > 0 && element.clientHeight > 0 ? fit.proposeDimensions() : undefined;
  if (!size || !(size.cols > 2 && size.rows > 1)) return false;
  if (size.cols !== terminal.cols || size.rows !== terminal.rows) {
    fit.fit();
    cutAlternateRows(terminal);
  }
  return true;
}

/** Calls `onSize` as soon as the element has a size, and after each change. Returns the function that ends this. */
export function followSize(element: HTMLElement, onSize: () => void): () => void {
  let isFirst = true;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const observer = new ResizeObserver(() => {
    clearTimeout(timer);
    if (!isFirst) timer = setTimeout(onSize, RESIZE_PAUSE_MS);
    else if (element.clientWidth > 0 && element.clientHeight > 0) {
      isFirst = false;
      onSize();
    }
  });
  observer.observe(element);
  return () => {
    observer.disconnect();
    clearTimeout(timer);
  };
}

import type { Emulator } from "./emulator.js";

const RESIZE_PAUSE_MS = 150;

export interface ViewSize {
  /** Fits the emulator into its element. False while that is collapsed or hidden: it would measure 2 × 1. */
  fit(): boolean;
  stop(): void;
}

/** Keeps the emulator as large as its element. `onFirst` is called once it has a size, `onChange` after each other. */
export function followSize(
  element: HTMLElement,
  { fit, terminal }: Emulator,
  { onFirst, onChange }: { onFirst: () => void; onChange: () => void },
): ViewSize {
  let hasSize = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const fitNow = () => {
    const size = element.clientWidth > 0 && element.clientHeight > 0 ? fit.proposeDimensions() : undefined;
    if (!size || !(size.cols > 2 && size.rows > 1)) return false;
    if (size.cols !== terminal.cols || size.rows !== terminal.rows) fit.fit();
    return true;
  };
  const look = () => {
    if (!fitNow()) return;
    if (hasSize) onChange();
    hasSize = true;
  };
  const start = () => {
    if (hasSize || !fitNow()) return;
    hasSize = true;
    onFirst();
  };
  const observer = new ResizeObserver(() => {
    start();
    clearTimeout(timer);
    timer = setTimeout(look, RESIZE_PAUSE_MS);
  });
  observer.observe(element);
  return {
    fit: fitNow,
    stop() {
      observer.disconnect();
      clearTimeout(timer);
    },
  };
}

/*
 * Compares an element's width with a limit in rem, multiplied by the interface scale, and does so
 * again whenever a ResizeObserver reports a change.
 */
import { type RefObject, useLayoutEffect, useState } from "react";
import { interfaceScale } from "./interface-scale.js";

const REM_PX = 16;

/** Whether an element is narrower than `minRem`. */
export function useIsNarrow(element: RefObject<HTMLElement | null>, minRem: number): boolean {
  const [isNarrow, setNarrow] = useState(false);
  useLayoutEffect(() => {
    const box = element.current;
    if (!box) return;
    const measure = () => setNarrow(box.clientWidth < minRem * REM_PX * interfaceScale());
    const observer = new ResizeObserver(measure);
    observer.observe(box);
    // Measuring inside the layout effect settles the answer before the browser paints, so a narrow
    // element doesn't first flash its wide layout.
    measure();
    return () => observer.disconnect();
  }, [element, minRem]);
  return isNarrow;
}

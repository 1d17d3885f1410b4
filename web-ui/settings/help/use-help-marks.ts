import { type RefObject, useEffect, useState } from "react";
import { type HelpMark, measureHelpMarks } from "./measure-help-marks.js";
import { VisibilityChecker } from "./visibility-checker.js";

const PERIOD_MS = 500;

/**
 * Returns the areas to outline, and updates them when the page changes. As long as nothing moves, returns the same
 * array, so that nothing renders again.
 */
export function useHelpMarks(layer: RefObject<Element | null>): readonly HelpMark[] | null {
  const [marks, setMarks] = useState<readonly HelpMark[] | null>(null);
  useEffect(() => {
    const sight = new VisibilityChecker();
    let frame = 0;
    const measure = () => {
      frame = 0;
      const next = sight.look(layer.current, measureHelpMarks);
      setMarks((last) => (last && isSame(last, next) ? last : next));
    };
    // Measures at most once per frame, because terminals scroll all the time.
    const measureSoon = () => {
      frame ||= requestAnimationFrame(measure);
    };
    measure();
    const timer = setInterval(measureSoon, PERIOD_MS);
    window.addEventListener("resize", measureSoon);
    window.addEventListener("scroll", measureSoon, true);
    return () => {
      cancelAnimationFrame(frame);
      clearInterval(timer);
      window.removeEventListener("resize", measureSoon);
      window.removeEventListener("scroll", measureSoon, true);
    };
  }, [layer]);
  return marks;
}

const SIDES = ["left", "top", "right", "bottom"] as const;

function isSame(a: readonly HelpMark[], b: readonly HelpMark[]): boolean {
  return (
    a.length === b.length &&
    a.every((mark, index) => {
      const other = b[index];
      return other?.ref === mark.ref && SIDES.every((side) => other[side] === mark[side]);
    })
  );
}

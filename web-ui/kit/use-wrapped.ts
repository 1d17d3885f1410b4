import { type RefObject, useEffect, useState } from "react";

const NONE: ReadonlySet<string> = new Set();

/** Fractions of a pixel don't count. */
const WHOLE = 0.99;

/**
 * Of the elements marked `data-entry` in a row that is cut off below its first line, those that lie beyond it. The
 * browser tells when that changes; nothing is measured.
 */
export function useWrapped(list: RefObject<HTMLElement | null>): ReadonlySet<string> {
  const [wrapped, setWrapped] = useState(NONE);
  useEffect(() => {
    const root = list.current;
    if (!root) return;
    const sight = new IntersectionObserver(
      (changes) =>
        setWrapped((last) => {
          const next = new Set(last);
          for (const { target, intersectionRatio } of changes) {
            const key = target.getAttribute("data-entry") ?? "";
            if (intersectionRatio >= WHOLE) next.delete(key);
            else next.add(key);
          }
          const isSame = next.size === last.size && [...next].every((key) => last.has(key));
          return isSame ? last : next;
        }),
      { root, threshold: WHOLE },
    );
    const watch = () => {
      sight.disconnect();
      for (const entry of root.children) sight.observe(entry);
    };
    watch();
    const entries = new MutationObserver(watch);
    entries.observe(root, { childList: true });
    return () => {
      sight.disconnect();
      entries.disconnect();
    };
  }, [list]);
  return wrapped;
}

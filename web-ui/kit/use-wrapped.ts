import { type RefObject, useEffect, useState } from "react";

const NONE: ReadonlySet<string> = new Set();

/**
 * The visible share from which an element counts as whole. It is slightly less than 1, because fractions of a pixel
 * don't matter.
 */
const WHOLE = 0.99;

/**
 * Returns the keys of the elements with `data-entry` that don't fit into the first line of a list, where all further
 * lines are cut off. The browser reports changes, so nothing has to be measured.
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

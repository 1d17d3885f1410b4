import { useEffect } from "react";
import { goBack } from "../../../kit/layer.js";

const KEY = "plenaraEntry";

/** The page's first entry in the browser's history. Later ones count on from it. */
const BASE = 0;

/** Undefined for an entry that the browser has made, for a link to a design. */
function numberOf(state: unknown): number | undefined {
  const number = typeof state === "object" && state !== null ? Reflect.get(state, KEY) : undefined;
  return typeof number === "number" ? number : undefined;
}

/**
 * The browser's Back does one thing on the page, as Escape or the screen's own button would, and leaves it only when
 * nothing is open.
 *
 * For that the page stands on an entry of its own above its first one. Back leads down to that, and the page returns by
 * itself. It never adds an entry for what is still open: browsers pass over entries that came without a press, and the
 * next Back would leave the page.
 */
export function useBrowserBack(): void {
  useEffect(() => {
    let at = BASE;
    /** Learns the number of the entry that the page stands on. One without gets the given one. */
    const arrive = (next: number) => {
      at = numberOf(history.state) ?? next;
      if (numberOf(history.state) === undefined) history.replaceState({ ...history.state, [KEY]: at }, "");
    };
    const addEntry = () => {
      if (at !== BASE || navigator.userActivation?.isActive === false) return;
      at += 1;
      history.pushState({ [KEY]: at }, "");
    };
    const follow = () => {
      const steps = at - (numberOf(history.state) ?? at);
      if (steps <= 0) return arrive(at + 1);
      if (goBack()) return history.go(steps);
      at -= steps;
      if (at === BASE) history.back();
    };
    arrive(BASE);
    const listeners = new AbortController();
    const { signal } = listeners;
    for (const press of ["click", "keydown"])
      window.addEventListener(press, addEntry, { capture: true, signal });
    window.addEventListener("popstate", follow, { signal });
    // Out of the browser's store, where it stood still.
    window.addEventListener("pageshow", () => arrive(BASE), { signal });
    return () => listeners.abort();
  }, []);
}

import { useEffect } from "react";
import { goBack } from "../../../kit/layer.js";

const KEY = "plenaraEntry";

/** The number of the page's first entry in the browser's history. Later entries count up from it. */
const BASE = 0;

/**
 * Returns the number of a history entry. Undefined if the browser itself created the entry, for example because the
 * user followed a link to a design.
 */
function numberOf(state: unknown): number | undefined {
  const number = typeof state === "object" && state !== null ? Reflect.get(state, KEY) : undefined;
  return typeof number === "number" ? number : undefined;
}

/**
 * Makes the browser's Back button close what is open, one thing at a time, like Escape or the screen's own button. Back
 * only leaves the page when nothing is open.
 *
 * For this, the first click or key press adds an entry to the browser's history. Back moves to the entry below it, and
 * after closing something, the page moves forward again. It doesn't add a new entry instead, because browsers skip
 * entries that were added without a user action, and the next Back would leave the page.
 */
export function useBrowserBack(): void {
  useEffect(() => {
    let at = BASE;
    /** Reads the number of the current history entry. An entry without a number gets `next`. */
    const syncEntryNumber = (next: number) => {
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
      if (steps <= 0) return syncEntryNumber(at + 1);
      if (goBack()) return history.go(steps);
      at -= steps;
      if (at === BASE) history.back();
    };
    syncEntryNumber(BASE);
    const listeners = new AbortController();
    const { signal } = listeners;
    for (const press of ["click", "keydown"])
      window.addEventListener(press, addEntry, { capture: true, signal });
    window.addEventListener("popstate", follow, { signal });
    // The browser may show this page again from its back/forward cache, at another history entry. So read the number
    // again.
    window.addEventListener("pageshow", () => syncEntryNumber(BASE), { signal });
    return () => listeners.abort();
  }, []);
}

import { focusManager } from "@tanstack/react-query";

/** How often the page checks whether it is visible, in case the browser didn't report a change. */
const RECHECK_MS = 4000;

/**
 * Pauses the polls while the page is hidden. A window that is visible but not focused keeps polling, because the user
 * may be reading it.
 */
export function watchPageVisibility(): void {
  focusManager.setEventListener((setFocused) => {
    // Some tests load this module without a page.
    if (typeof document === "undefined") return;
    const check = () => setFocused(document.visibilityState === "visible");
    document.addEventListener("visibilitychange", check);
    window.addEventListener("focus", check);
    window.addEventListener("pageshow", check);
    const interval = setInterval(check, RECHECK_MS);
    return () => {
      document.removeEventListener("visibilitychange", check);
      window.removeEventListener("focus", check);
      window.removeEventListener("pageshow", check);
      clearInterval(interval);
    };
  });
}

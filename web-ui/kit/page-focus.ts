import { focusManager } from "@tanstack/react-query";

/** In case the browser missed to tell. */
const RECHECK_MS = 4000;

/**
 * Polls pause while the page is hidden. A window that is visible beside the one in use goes on, so the keyboard's
 * focus plays no part.
 */
export function watchPageVisibility(): void {
  focusManager.setEventListener((setFocused) => {
    // Rules that lie beside a query are tested without a page.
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

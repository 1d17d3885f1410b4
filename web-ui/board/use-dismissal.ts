import { useState } from "react";

const DISMISSED = "1";

/**
 * Returns whether the user has dismissed a notice, and a function that dismisses it. `sessionStorage` remembers this
 * until the tab is closed, `localStorage` for good.
 */
export function useDismissal(key: string, storageName: "localStorage" | "sessionStorage") {
  const [isDismissed, setDismissed] = useState(() => {
    try {
      return globalThis[storageName].getItem(key) === DISMISSED;
    } catch {
      return false;
    }
  });
  const dismiss = () => {
    setDismissed(true);
    try {
      globalThis[storageName].setItem(key, DISMISSED);
    } catch {
      // If the storage is full or forbidden, the notice returns when the page is loaded again.
    }
  };
  return [isDismissed, dismiss] as const;
}
